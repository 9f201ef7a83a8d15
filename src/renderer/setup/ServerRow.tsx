import type { Ref } from "react";
import type { ServerSettings } from "../../common/records/accounts";
import { useT } from "../i18n/useT";

const INPUT =
  "h-8 rounded-md border border-line-strong bg-raised px-2 text-sm focus-visible:border-accent focus-visible:ring-2 focus-visible:ring-accent/25 focus-visible:outline-none";

interface ServerRowProps {
  legend: string;
  value: ServerSettings;
  idPrefix: string;
  placeholder: string;
  securePort: number;
  plainPort: number;
  hostRef?: Ref<HTMLInputElement>;
  onChange: (value: ServerSettings) => void;
}

/** One mail server. Choosing a TLS mode also sets its usual port. */
export function ServerRow({
  legend,
  value,
  idPrefix,
  placeholder,
  securePort,
  plainPort,
  hostRef,
  onChange,
}: ServerRowProps) {
  const t = useT();
  return (
    <fieldset>
      <legend className="mb-1 text-xs font-medium">{legend}</legend>
      <div className="flex items-center gap-2">
        <input
          ref={hostRef}
          id={`${idPrefix}-host`}
          aria-label={t("wizard.host")}
          spellCheck={false}
          placeholder={placeholder}
          value={value.host}
          onChange={(event) => onChange({ ...value, host: event.target.value })}
          className={`min-w-0 flex-1 ${INPUT}`}
        />
        <input
          id={`${idPrefix}-port`}
          aria-label={t("wizard.port")}
          inputMode="numeric"
          value={value.port || ""}
          onChange={(event) =>
            onChange({ ...value, port: Number(event.target.value.replace(/\D/g, "").slice(0, 5)) })
          }
          className={`w-16 ${INPUT}`}
        />
        <label className="inline-flex items-center gap-1.5 text-xs whitespace-nowrap">
          <input
            type="checkbox"
            checked={value.secure}
            onChange={({ target: { checked } }) =>
              onChange({ ...value, secure: checked, port: checked ? securePort : plainPort })
            }
          />
          {t("wizard.ssl")}
        </label>
      </div>
    </fieldset>
  );
}
