import "../../compose/compose.css";
import type { Editor } from "@tiptap/core";
import { Placeholder } from "@tiptap/extensions";
import { EditorContent, useEditor, useEditorState } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { Bold, Eraser, Italic, Link as LinkIcon } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import type { Identity, SignatureLogo } from "../../../common/records/accounts";
import { editLink } from "../../compose/editLink";
import { KeepCursor } from "../../compose/editor/keepCursor";
import { PASTED_TEXT_PROPS } from "../../compose/editor/pasting";
import { TYPING_RULES } from "../../compose/editor/typing";
import { WebLink } from "../../compose/editor/webLink";
import { toEmailFragment } from "../../compose/emailHtml";
import { composeSignature, signatureHtmlToText } from "../../compose/signature/signatureHtml";
import { ToolbarButton } from "../../compose/toolbar/ToolbarButton";
import { useRovingToolbar } from "../../compose/toolbar/useRovingToolbar";
import { t } from "../../i18n/t";
import { useT } from "../../i18n/useT";
import { LogoControls } from "./LogoControls";
import { SignaturePreview } from "./SignaturePreview";

interface SignatureEditorProps {
  /** The initial content; later changes are ignored. */
  initialContent: { body: string; logo: SignatureLogo | null };
  onChange: (patch: Partial<Identity>) => void;
}

/** Edits a free-text signature and its optional logo. */
export function SignatureEditor({ initialContent, onChange }: SignatureEditorProps) {
  const translate = useT();
  const [{ body, logo }, setContent] = useState(initialContent);
  const signatureHtml = useMemo(() => composeSignature(toEmailFragment(body), logo), [body, logo]);
  const latest = useRef(initialContent);
  const changeContent = (change: Partial<typeof initialContent>) => {
    const content = { ...latest.current, ...change };
    latest.current = content;
    setContent(content);
    const html = composeSignature(toEmailFragment(content.body), content.logo);
    onChange({
      signatureMode: "custom",
      signatureBody: content.body,
      signatureLogo: content.logo,
      signatureHtml: html,
      signatureText: signatureHtmlToText(html),
    });
  };

  const editor = useEditor({
    extensions: [
      StarterKit.configure({ link: false }),
      WebLink,
      KeepCursor,
      Placeholder.configure({ placeholder: () => t("signature.placeholder") }),
    ],
    ...TYPING_RULES,
    content: initialContent.body,
    editorProps: {
      ...PASTED_TEXT_PROPS,
      attributes: { role: "textbox", "aria-multiline": "true", "aria-label": t("settings.signature") },
    },
    onUpdate: ({ editor: changed }) => changeContent({ body: changed.isEmpty ? "" : changed.getHTML() }),
  });

  return (
    <>
      <div className="rounded-lg border">
        <SignatureToolbar editor={editor} />
        <EditorContent editor={editor} className="compose-body *:min-h-28 *:px-4 *:py-3" />
        <LogoControls logo={logo} onChange={(next) => changeContent({ logo: next })} />
      </div>
      {signatureHtml && (
        <div>
          <p className="pb-2 text-sm font-medium">{translate("signature.preview")}</p>
          <SignaturePreview html={signatureHtml} className="rounded-lg border p-4" />
        </div>
      )}
    </>
  );
}

function SignatureToolbar({ editor }: { editor: Editor }) {
  const translate = useT();
  const roving = useRovingToolbar();
  const active = useEditorState({
    editor,
    selector: ({ editor: now }) => ({
      bold: now.isActive("bold"),
      italic: now.isActive("italic"),
      link: now.isActive("link"),
    }),
  });
  return (
    <div
      role="toolbar"
      aria-label={translate("editor.toolbar")}
      className="flex gap-0.5 border-b px-2 py-1"
      {...roving}
    >
      <ToolbarButton
        label={translate("signature.bold")}
        pressed={active.bold}
        onClick={() => editor.chain().focus().toggleBold().run()}
      >
        <Bold aria-hidden />
      </ToolbarButton>
      <ToolbarButton
        label={translate("signature.italic")}
        pressed={active.italic}
        onClick={() => editor.chain().focus().toggleItalic().run()}
      >
        <Italic aria-hidden />
      </ToolbarButton>
      <ToolbarButton
        label={translate("signature.link")}
        pressed={active.link}
        onClick={() => void editLink(editor)}
      >
        <LinkIcon aria-hidden />
      </ToolbarButton>
      <ToolbarButton
        label={translate("signature.clear")}
        className="ml-auto"
        onClick={() => editor.chain().focus().clearContent(true).run()}
      >
        <Eraser aria-hidden />
      </ToolbarButton>
    </div>
  );
}
