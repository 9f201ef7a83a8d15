import { parseAddresses } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { TextArea } from "../../ui/TextField";

export function VipSenders({ vips, onChange }: { vips: string[]; onChange: (vips: string[]) => void }) {
  const t = useT();
  const save = (text: string) => {
    const next = parseAddresses(text).map(({ email }) => email.toLowerCase());
    if (next.join() !== vips.join()) onChange(next);
  };
  return (
    <div data-setting="vips" className="py-3">
      <TextArea
        label={t("settings.vips")}
        hint={t("settings.vipsHint")}
        defaultValue={vips.join("\n")}
        onBlur={(event) => save(event.target.value)}
      />
    </div>
  );
}
