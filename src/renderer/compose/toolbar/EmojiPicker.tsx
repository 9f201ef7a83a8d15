import type { Editor } from "@tiptap/core";
import { Smile } from "lucide-react";
import { useState } from "react";
import { useT } from "../../i18n/useT";
import { EMOJI_GROUPS, type EmojiGroup } from "./emoji";
import { Pop } from "./Pop";

export function EmojiPicker({ editor }: { editor: Editor }) {
  const t = useT();
  const [chosen, setChosen] = useState<EmojiGroup>("smileys");
  const group = EMOJI_GROUPS.find(({ id }) => id === chosen)!;
  return (
    <Pop label={t("editor.emoji")} trigger={<Smile aria-hidden />} className="w-72 p-2" role="dialog">
      {(close) => (
        <>
          <div role="tablist" aria-label={t("editor.emoji")} className="mb-2 flex gap-1 border-b pb-1">
            {EMOJI_GROUPS.map(({ id, emoji }) => (
              <button
                key={id}
                type="button"
                role="tab"
                aria-selected={id === chosen}
                aria-label={t(`editor.emoji.${id}`)}
                data-tip={t(`editor.emoji.${id}`)}
                onClick={() => setChosen(id)}
                className="flex-1 rounded-md py-1 text-lg grayscale-60 hover:bg-hover aria-selected:bg-accent-soft aria-selected:grayscale-0"
              >
                {emoji[0]}
              </button>
            ))}
          </div>
          <div className="grid grid-cols-8">
            {group.emoji.map((emoji) => (
              <button
                key={emoji}
                type="button"
                aria-label={emoji}
                onClick={() => {
                  editor.chain().focus().insertContent(emoji).run();
                  close();
                }}
                className="rounded-md py-0.5 text-xl hover:bg-hover"
              >
                {emoji}
              </button>
            ))}
          </div>
        </>
      )}
    </Pop>
  );
}
