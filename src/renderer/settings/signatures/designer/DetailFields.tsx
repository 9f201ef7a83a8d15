import { ChevronRight } from "lucide-react";
import type { SignatureDetails } from "../../../../common/records/accounts";
import { useT } from "../../../i18n/useT";
import { TextArea, TextField } from "../../../ui/TextField";

interface DetailFieldsProps {
  details: SignatureDetails;
  onChange: (patch: Partial<SignatureDetails>) => void;
}

const FIELDS = [
  ["fullName", "text"],
  ["jobTitle", "text"],
  ["department", "text"],
  ["company", "text"],
  ["phone", "tel"],
  ["mobile", "tel"],
  ["email", "email"],
  ["website", "text"],
  ["address", "text"],
] as const;

/** The writer's personal and contact details. */
export function DetailFields({ details, onChange }: DetailFieldsProps) {
  const t = useT();
  return (
    <div className="grid gap-x-4 gap-y-3 sm:grid-cols-2">
      {FIELDS.map(([key, type]) => (
        <div key={key} className={key === "address" ? "sm:col-span-2" : ""}>
          <TextField
            type={type}
            label={t(`sigb.f.${key}`)}
            value={details[key]}
            onChange={(event) => onChange({ [key]: event.target.value })}
          />
        </div>
      ))}
    </div>
  );
}

const NETWORKS = [
  ["linkedin", "linkedin.com/in/mali"],
  ["x", "@mali"],
  ["facebook", "facebook.com/mali"],
  ["instagram", "@mali"],
  ["whatsapp", "+66 81 234 5678"],
] as const;
const DISCLAIMER_MAX = 1000;

/** Rarely used fields, hidden until the user asks for them. */
export function SocialFields({ details, onChange }: DetailFieldsProps) {
  const t = useT();
  return (
    <details className="group rounded-lg border px-4">
      <summary className="flex list-none items-center gap-2 py-3 text-sm font-medium">
        <ChevronRight aria-hidden className="size-4 text-muted transition-transform group-open:rotate-90" />
        {t("sigb.socialAndMore")}
      </summary>
      <div className="grid gap-x-4 gap-y-3 pb-4 sm:grid-cols-2">
        {NETWORKS.map(([key, example]) => (
          <TextField
            key={key}
            label={t(`sigb.s.${key}`)}
            placeholder={example}
            value={details.social[key]}
            onChange={(event) => onChange({ social: { ...details.social, [key]: event.target.value } })}
          />
        ))}
        <div className="sm:col-span-2">
          <TextArea
            label={t("sigb.f.disclaimer")}
            maxLength={DISCLAIMER_MAX}
            value={details.disclaimer}
            onChange={(event) => onChange({ disclaimer: event.target.value })}
          />
        </div>
      </div>
    </details>
  );
}
