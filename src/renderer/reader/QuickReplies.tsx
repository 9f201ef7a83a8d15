import { Zap } from "lucide-react";
import { useStore } from "../store/store";
import { useResponse } from "../store/useResponse";
import { Button } from "../ui/Button";

/** Buttons that each open a reply with a template already filled in. */
export function QuickReplies({ id, accountId }: { id: string; accountId: string }) {
  const [all] = useResponse(() => mail.templates.list(accountId).catch(() => []), [accountId]);
  const templates = all?.filter(({ quick }) => quick).slice(0, 3) ?? [];
  const { composeReply } = useStore.getState();
  if (templates.length === 0) return null;
  return (
    <div className="mx-5 mb-3 flex flex-wrap items-center gap-1.5">
      <Zap aria-hidden className="size-4 text-faint" />
      {templates.map((template) => (
        <Button
          key={template.id}
          size="sm"
          data-ignore-double-click
          data-tip={template.text.slice(0, 120)}
          onClick={() => void composeReply(id, "reply", template)}
          className="max-w-48"
        >
          <span className="truncate">{template.name}</span>
        </Button>
      ))}
    </div>
  );
}
