import "./signatures.css";
import { Bold, Eraser, Italic, Link as LinkIcon } from "lucide-react";
import { useEffect, useLayoutEffect, useRef } from "react";
import type { Identity } from "../../../common/records/accounts";
import { linkTarget } from "../../compose/editor/webLink";
import { sanitizeSignatureHtml, signatureHtmlToText } from "../../compose/signature/signatureHtml";
import { ToolbarButton } from "../../compose/toolbar/ToolbarButton";
import { useRovingToolbar } from "../../compose/toolbar/useRovingToolbar";
import { useT } from "../../i18n/useT";
import { askText } from "../../ui/ask";

const EXTERNAL_INPUT_TYPES = ["insertFromPaste", "insertFromDrop"];

/** Sanitises content from outside before it is inserted into the page. */
function sanitizePastedContent(event: InputEvent): void {
  if (!EXTERNAL_INPUT_TYPES.includes(event.inputType) || !event.dataTransfer) return;
  event.preventDefault();
  const html = event.dataTransfer.getData("text/html");
  if (html) document.execCommand("insertHTML", false, sanitizeSignatureHtml(html));
  else document.execCommand("insertText", false, event.dataTransfer.getData("text/plain"));
}

interface SignatureHtmlEditorProps {
  html: string;
  onChange: (patch: Partial<Identity>) => void;
}

/** Free editing of a finished design: the text can change, while the layout is kept. */
export function SignatureHtmlEditor({ html, onChange }: SignatureHtmlEditorProps) {
  const t = useT();
  const roving = useRovingToolbar();
  const region = useRef<HTMLDivElement>(null);
  const first = useRef(html);
  useLayoutEffect(() => {
    region.current!.innerHTML = sanitizeSignatureHtml(first.current);
  }, []);
  useEffect(() => {
    const element = region.current!;
    element.addEventListener("beforeinput", sanitizePastedContent);
    return () => element.removeEventListener("beforeinput", sanitizePastedContent);
  }, []);

  const reportChange = () => {
    const signatureHtml = sanitizeSignatureHtml(region.current!.innerHTML);
    onChange({ signatureMode: "html", signatureHtml, signatureText: signatureHtmlToText(signatureHtml) });
  };
  const format = (command: string, value?: string) => {
    region.current!.focus();
    document.execCommand(command, false, value);
    reportChange();
  };
  const editLink = async () => {
    const selection = getSelection()!;
    const range = selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
    if (!range || !region.current!.contains(range.commonAncestorContainer)) return;
    const typed = (await askText(t("signature.linkUrl"), "https://"))?.trim();
    if (typed === undefined || !region.current) return;
    region.current.focus();
    selection.removeAllRanges();
    selection.addRange(range);
    if (typed === "" || typed === "https://") format("unlink");
    else format("createLink", linkTarget(typed));
  };

  return (
    <div className="rounded-lg border">
      <div
        role="toolbar"
        aria-label={t("editor.toolbar")}
        className="flex items-center gap-0.5 border-b px-2 py-1"
        {...roving}
      >
        <ToolbarButton label={t("signature.bold")} onClick={() => format("bold")}>
          <Bold aria-hidden />
        </ToolbarButton>
        <ToolbarButton label={t("signature.italic")} onClick={() => format("italic")}>
          <Italic aria-hidden />
        </ToolbarButton>
        <ToolbarButton label={t("signature.link")} onClick={() => void editLink()}>
          <LinkIcon aria-hidden />
        </ToolbarButton>
        <ToolbarButton label={t("sigb.removeFormat")} onClick={() => format("removeFormat")}>
          <Eraser aria-hidden />
        </ToolbarButton>
        <span className="truncate pl-2 text-xs text-muted">{t("sigb.htmlEditorHint")}</span>
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a text area has no layout */}
      <div
        ref={region}
        role="textbox"
        tabIndex={0}
        aria-multiline="true"
        aria-label={t("settings.signature")}
        contentEditable
        spellCheck
        onInput={reportChange}
        className="signature-paper min-h-24 rounded-b-lg p-4 select-text focus-visible:outline-none"
      />
    </div>
  );
}
