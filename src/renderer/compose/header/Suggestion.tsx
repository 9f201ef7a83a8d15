import { Cloud, Contact, FileUp, type LucideIcon, Mail } from "lucide-react";
import type { ContactSource, ContactSuggestion } from "../../../common/records/contacts";
import { Avatar } from "../../avatars/Avatar";
import { useT } from "../../i18n/useT";

const SOURCE_ICON: Record<ContactSource, LucideIcon> = {
  google: Cloud,
  microsoft: Cloud,
  carddav: Contact,
  import: FileUp,
  mail: Mail,
};

interface SuggestionProps {
  id: string;
  suggestion: ContactSuggestion;
  active: boolean;
  onHover: () => void;
  onChoose: () => void;
}

export function Suggestion({ id, suggestion, active, onHover, onChoose }: SuggestionProps) {
  const t = useT();
  const { name, email, photo, source } = suggestion;
  const Icon = SOURCE_ICON[source];
  const sourceName = t(`contacts.source.${source}`);
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the input keeps the focus and handles the keys
    <div
      id={id}
      role="option"
      aria-selected={active}
      onMouseMove={onHover}
      onMouseDown={(event) => {
        event.preventDefault();
        onChoose();
      }}
      className="flex items-center gap-2.5 rounded-md px-2 py-1.5 aria-selected:bg-hover"
    >
      {photo ? (
        <img src={photo} alt="" className="size-7 rounded-full object-cover" />
      ) : (
        <Avatar address={suggestion} size={28} />
      )}
      <span className="min-w-0 flex-1 leading-tight">
        <span className="block truncate text-sm">{name || email}</span>
        {name && <span className="block truncate text-xs text-muted">{email}</span>}
      </span>
      <span role="img" aria-label={sourceName} title={sourceName} className="text-faint">
        <Icon aria-hidden className="size-4" />
      </span>
    </div>
  );
}
