import { ChevronDown, ChevronRight } from "lucide-react";
import type { Ref } from "react";
import { useT } from "../i18n/useT";
import { ServerRow } from "./ServerRow";
import { toggleServerFields, useSetupForm } from "./setupStore";

interface ServerBoxProps {
  imapHostRef: Ref<HTMLInputElement>;
  smtpHostRef: Ref<HTMLInputElement>;
}

export function ServerBox({ imapHostRef, smtpHostRef }: ServerBoxProps) {
  const t = useT();
  const { presetId, servers, serversOpen, serversGuessed } = useSetupForm();
  const { imap, smtp } = servers;
  const Chevron = serversOpen ? ChevronDown : ChevronRight;
  const explanationKey = serversGuessed
    ? "wizard.serversGuess"
    : presetId === "other"
      ? "wizard.serversOther"
      : "wizard.serversAuto";
  return (
    <section className="rounded-lg border">
      <button
        type="button"
        aria-expanded={serversOpen}
        onClick={toggleServerFields}
        className="flex w-full items-center gap-2 rounded-lg px-3 py-2 text-left text-sm hover:bg-hover"
      >
        <Chevron aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="shrink-0 font-medium">{t("wizard.servers")}</span>
        {!serversOpen && imap.host && (
          <span className="min-w-0 flex-1 truncate text-right text-xs text-muted">
            {imap.host} · {smtp.host}
          </span>
        )}
      </button>
      {serversOpen && (
        <div className="flex flex-col gap-3 px-3 pt-1 pb-3">
          <p className="text-xs text-pretty text-muted">{t(explanationKey)}</p>
          <ServerRow kind="imap" hostRef={imapHostRef} />
          <ServerRow kind="smtp" hostRef={smtpHostRef} />
        </div>
      )}
    </section>
  );
}
