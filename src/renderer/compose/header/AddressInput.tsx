import { X } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from "react";
import type { ContactSuggestion } from "../../../common/records/contacts";
import type { EmailAddress } from "../../../common/records/messages";
import { isValidEmail, parseAddresses } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { Popover } from "../../ui/Popover";
import { Suggestion } from "./Suggestion";
import { type Suggest, useSuggestions } from "./useSuggestions";

interface AddressInputProps {
  label: string;
  value: EmailAddress[];
  /** Gets the whole new list. */
  onChange: (value: EmailAddress[]) => void;
  suggest: Suggest;
  autoFocus?: boolean;
}

/** Recipients as chips, typed with the help of the address book. An address that looks wrong stays, but shows it. */
export function AddressInput({ label, value, onChange, suggest, autoFocus }: AddressInputProps) {
  const t = useT();
  const listId = useId();
  const field = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [active, setActive] = useState(0);
  const [open, setOpen] = useState(true);
  const suggestions = useSuggestions(text, value, suggest, () => {
    setActive(0);
    setOpen(true);
  });
  const list = text.trim() ? suggestions.list : [];
  const shown = open && list.length > 0;

  // Many recipients scroll; the place to write the next one stays in sight.
  const count = value.length;
  useLayoutEffect(() => {
    if (count > 0 && document.activeElement === input.current) {
      input.current?.scrollIntoView({ block: "nearest" });
    }
  }, [count]);

  const commit = (addresses: EmailAddress[]) => {
    const list = [...value];
    for (const address of addresses) {
      const isTaken = list.some(({ email }) => email.toLowerCase() === address.email.toLowerCase());
      if (!isTaken) list.push(address);
    }
    if (list.length > value.length) onChange(list);
    setText("");
  };
  const choose = ({ name, email }: ContactSuggestion) => commit([{ name, email }]);

  /** An answer to an earlier text must not decide over an address that was typed out since. */
  const outrun = suggestions.query !== text.trim() && isValidEmail(text.trim());

  const onKeyDown = (event: KeyboardEvent) => {
    // These keys still belong to the word that an input method is putting together.
    if (event.nativeEvent.isComposing) return;
    const { key } = event;
    if (key === "Enter" && (event.ctrlKey || event.metaKey)) {
      commit(parseAddresses(text));
      return;
    }
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const chosen = shown && !outrun ? list[active] : undefined;
    if (step && list.length > 0) {
      if (step > 0) setOpen(true);
      setActive(Math.max(0, Math.min(list.length - 1, active + step)));
    } else if ((key === "Enter" || key === "Tab") && chosen) choose(chosen);
    else if (["Enter", "Tab", ",", ";"].includes(key) && text.trim()) commit(parseAddresses(text));
    else {
      if (key === "Backspace" && text === "" && value.length > 0) onChange(value.slice(0, -1));
      return;
    }
    event.preventDefault();
  };

  const onPaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData("text");
    const addresses = parseAddresses(text + pasted);
    if (addresses.length > 1 || (addresses.length === 1 && /[,;\n\r<]/.test(pasted))) {
      event.preventDefault();
      commit(addresses);
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the text leads into it
    <div
      ref={field}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        input.current?.focus();
      }}
      className="flex max-h-28 min-h-7 flex-wrap items-center gap-1 overflow-y-auto py-0.5"
    >
      {value.map((address) => (
        <RecipientChip
          key={address.email}
          address={address}
          onRemove={() => onChange(value.filter(({ email }) => email !== address.email))}
        />
      ))}
      <input
        ref={input}
        role="combobox"
        aria-label={label}
        aria-autocomplete="list"
        aria-expanded={shown}
        aria-controls={shown ? listId : undefined}
        aria-activedescendant={shown ? `${listId}-${active}` : undefined}
        // biome-ignore lint/a11y/noAutofocus: a new message begins with whom it is for
        autoFocus={autoFocus}
        spellCheck={false}
        autoComplete="off"
        value={text}
        placeholder={value.length === 0 ? t("compose.recipients") : undefined}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onBlur={() => text.trim() && commit(parseAddresses(text))}
        className="h-6 min-w-24 flex-1 bg-transparent text-sm focus-visible:outline-none"
      />
      {shown && field.current && (
        <Popover anchor={field.current} onClose={() => setOpen(false)} role="listbox" label={label}>
          <div id={listId} className="w-96 p-1">
            {list.map((suggestion, position) => (
              <Suggestion
                key={suggestion.email}
                id={`${listId}-${position}`}
                suggestion={suggestion}
                active={position === active}
                onHover={() => setActive(position)}
                onChoose={() => choose(suggestion)}
              />
            ))}
          </div>
        </Popover>
      )}
    </div>
  );
}

function RecipientChip({ address, onRemove }: { address: EmailAddress; onRemove: () => void }) {
  const t = useT();
  const { name, email } = address;
  return (
    <span
      data-tip={email}
      className={classes(
        "inline-flex h-6 max-w-64 items-center gap-1 rounded-full pr-1 pl-2.5 text-xs font-medium",
        isValidEmail(email) ? "bg-accent-soft text-accent" : "bg-danger-soft text-danger",
      )}
    >
      <span className="truncate">{name || email}</span>
      <button
        type="button"
        aria-label={t("common.remove")}
        onClick={onRemove}
        className="grid size-4 shrink-0 place-items-center rounded-full hover:bg-pressed"
      >
        <X aria-hidden className="size-3" />
      </button>
    </span>
  );
}
