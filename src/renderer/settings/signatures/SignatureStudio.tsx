import { PenLine, WandSparkles } from "lucide-react";
import { useState } from "react";
import type { MessageKey } from "../../../common/i18n/english";
import type { Identity } from "../../../common/records/accounts";
import { signatureHtmlToText } from "../../compose/signature/signatureHtml";
import { useT } from "../../i18n/useT";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { useDebouncedSave } from "../useDebouncedSave";
import { ApplyDesign } from "./designer/ApplyDesign";
import { Designer } from "./designer/Designer";
import { designedSignatureFields, signatureFormOf } from "./designer/signatureForm";
import { SignatureEditor } from "./SignatureEditor";
import { SignatureHtmlEditor } from "./SignatureHtmlEditor";
import { BLANK_SIGNATURE, initialEditorState, type SignatureEditorState } from "./signatureModes";

const DEBOUNCE_MS = 400;

interface SignatureStudioProps {
  accountId: string;
  identity: Identity;
  onSave: (patch: Partial<Identity>) => void;
}

/**
 * The signature of one address: designed with a form (`designer`) and optionally edited by hand (`html`), or written
 * in the text editor (`custom`).
 */
export function SignatureStudio({ accountId, identity, onSave }: SignatureStudioProps) {
  const t = useT();
  const [editorState, setEditorState] = useState(() => initialEditorState(identity));
  const debouncedSave = useDebouncedSave(onSave, DEBOUNCE_MS);

  /** Saves the current editor first, so that going back finds its form unchanged. */
  const switchEditor = async (
    question: MessageKey,
    next: SignatureEditorState,
    patch: () => Partial<Identity>,
  ) => {
    if (!(await askConfirm(t(question), t("common.ok")))) return;
    debouncedSave.flush();
    onSave(patch());
    setEditorState(next);
  };
  const editFreely = (html: string) =>
    switchEditor("sigb.confirmCustomize", { mode: "html", html }, () => ({
      signatureMode: "html",
      signatureHtml: html,
      signatureText: signatureHtmlToText(html),
    }));
  const startBlank = () =>
    switchEditor("sigb.confirmBlank", BLANK_SIGNATURE, () => ({
      signatureMode: "custom",
      signatureHtml: "",
      // What the user writes in the text editor; `signatureHtml` is made from it and the logo.
      signatureBody: "",
      signatureText: "",
      signatureLogo: null,
    }));
  const returnToDesigner = () =>
    switchEditor("sigb.confirmBack", { mode: "designer" }, () =>
      designedSignatureFields(signatureFormOf(identity), t),
    );

  return (
    <>
      <div>
        <SegmentedControl
          label={t("settings.signature")}
          value={editorState.mode === "designer" ? "designer" : "custom"}
          options={[
            { value: "designer", label: t("sigb.tab.designer"), icon: WandSparkles },
            {
              value: "custom",
              label: t("sigb.tab.custom"),
              icon: PenLine,
              disabled: editorState.mode === "designer",
            },
          ]}
          onChange={() => void returnToDesigner()}
        />
      </div>
      {editorState.mode === "designer" && (
        <>
          <Designer
            identity={identity}
            onChange={debouncedSave.schedule}
            onCustomize={(html) => void editFreely(html)}
            onBlank={() => void startBlank()}
          />
          <ApplyDesign accountId={accountId} identity={identity} savePendingEdits={debouncedSave.flush} />
        </>
      )}
      {editorState.mode === "html" && (
        <div>
          <p className="pb-3 text-xs text-pretty text-muted">{t("sigb.customizedNote")}</p>
          <SignatureHtmlEditor html={editorState.html} onChange={debouncedSave.schedule} />
        </div>
      )}
      {editorState.mode === "custom" && (
        <SignatureEditor initialContent={editorState} onChange={debouncedSave.schedule} />
      )}
      {editorState.mode !== "designer" && (
        <Button className="self-start" icon={WandSparkles} onClick={() => void returnToDesigner()}>
          {t(editorState.mode === "html" ? "sigb.backToDesigner" : "sigb.useDesigner")}
        </Button>
      )}
    </>
  );
}
