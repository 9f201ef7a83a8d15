import type { Ref } from "react";
import type { ServerSettings } from "../../common/records/accounts";
import { useT } from "../i18n/useT";
import type { Servers } from "./setupForm";
import { setServers, useSetupForm } from "./setupStore";

const INPUT =
  "h-8 rounded-md border border-line-strong bg-raised px-2 text-sm focus-visible:border-accent focus-visible:ring-2 focus-visible:ring-accent/25 focus-visible:outline-none";

/** The usual ports, with TLS from the start and without. */
const PORTS = { imap: { secure: 993, plain: 143 }, smtp: { secure: 465, plain: 587 } };

/** One mail server. Choosing a TLS mode also sets its usual port. */
export function ServerRow({ kind, hostRef }: { kind: keyof Servers; hostRef: Ref<HTMLInputElement> }) {
  const t = useT();
  const server = useSetupForm((form) => form.servers[kind]);
  const change = (part: Partial<ServerSettings>) => setServers({ [kind]: { ...server, ...part } });
  return (
    <fieldset>
      <legend className="mb-1 text-xs font-medium">{t(`wizard.${kind}`)}</legend>
      <div className="flex items-center gap-2">
        <input
          ref={hostRef}
          id={`setup-${kind}-host`}
          aria-label={t("wizard.host")}
          spellCheck={false}
          placeholder={`${kind}.example.com`}
          value={server.host}
          onChange={(event) => change({ host: event.target.value })}
          className={`min-w-0 flex-1 ${INPUT}`}
        />
        <input
          id={`setup-${kind}-port`}
          aria-label={t("wizard.port")}
          inputMode="numeric"
          value={server.port || ""}
          onChange={(event) => change({ port: Number(event.target.value.replace(/\D/g, "").slice(0, 5)) })}
          className={`w-16 ${INPUT}`}
        />
        <label className="inline-flex items-center gap-1.5 text-xs whitespace-nowrap">
          <input
            type="checkbox"
            checked={server.secure}
            onChange={({ target: { checked } }) =>
              change({ secure: checked, port: PORTS[kind][checked ? "secure" : "plain"] })
            }
          />
          {t("wizard.ssl")}
        </label>
      </div>
    </fieldset>
  );
}
