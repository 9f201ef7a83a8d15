import { Check, ChevronDown } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { cleanName } from "../../../common/addresses";
import type { Account } from "../../../common/records/accounts";
import { displayAddress } from "../../format/addresses";
import { useT } from "../../i18n/useT";
import { accountInk } from "../../people/accountLabels";
import { useAccountLabels } from "../../people/usePeople";
import { classes } from "../../ui/classes";
import { Popover } from "../../ui/Popover";

interface FromOption {
  accountId: string;
  accountName: string;
  color: string;
  email: string;
  label: string;
}

/** Everything that mail can be sent from, each account's default address first. */
function fromOptions(accounts: readonly Account[]): FromOption[] {
  return accounts.flatMap(({ id, displayName, email, color, identities }) => {
    const own = identities.length > 0 ? identities : [{ email, name: displayName, isDefault: true }];
    return own
      .toSorted((a, b) => Number(b.isDefault) - Number(a.isDefault))
      .map((identity) => ({
        accountId: id,
        accountName: displayName || email,
        color,
        email: identity.email,
        label: displayAddress({ ...identity, name: cleanName(identity.name, identity.email) }),
      }));
  });
}

const Dot = ({ color }: { color: string }) => (
  <span aria-hidden className="size-2 shrink-0 rounded-full" style={{ background: color }} />
);

interface FromPickerProps {
  accounts: Account[];
  accountId: string;
  identityEmail: string;
  onChange: (accountId: string, email: string) => void;
}

export function FromPicker({ accounts, accountId, identityEmail, onChange }: FromPickerProps) {
  const t = useT();
  const labels = useAccountLabels();
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const options = fromOptions(accounts);
  const ofAccount = options.filter((option) => option.accountId === accountId);
  const current =
    ofAccount.find(({ email }) => email.toLowerCase() === identityEmail.toLowerCase()) ?? ofAccount[0];
  const several = accounts.length > 1;

  const close = () => {
    setOpen(false);
    button.current?.focus();
  };

  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={t("compose.from")}
        aria-haspopup="listbox"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" || open) return;
          event.preventDefault();
          setOpen(true);
        }}
        className="-ml-1.5 inline-flex h-7 max-w-full min-w-0 items-center gap-2 rounded-md px-1.5 text-sm hover:bg-hover"
      >
        {current && <Dot color={current.color} />}
        <span className="truncate">{current?.label ?? identityEmail}</span>
        {several && current && (
          <span className="shrink-0 text-xs font-medium" style={{ color: accountInk(current.color) }}>
            · {labels.get(current.accountId) ?? current.accountName}
          </span>
        )}
        <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted" />
      </button>
      {open && button.current && (
        <Popover anchor={button.current} onClose={() => setOpen(false)}>
          <FromList
            options={options}
            current={current}
            grouped={several}
            onClose={close}
            onChoose={(option) => {
              close();
              onChange(option.accountId, option.email);
            }}
          />
        </Popover>
      )}
    </>
  );
}

interface FromListProps {
  options: FromOption[];
  current: FromOption | undefined;
  grouped: boolean;
  onChoose: (option: FromOption) => void;
  onClose: () => void;
}

function FromList({ options, current, grouped, onChoose, onClose }: FromListProps) {
  const t = useT();
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [marked, setMarked] = useState(Math.max(0, current ? options.indexOf(current) : 0));

  useEffect(() => {
    const frame = requestAnimationFrame(() => list.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const last = options.length - 1;
    const target = {
      ArrowDown: marked === last ? 0 : marked + 1,
      ArrowUp: marked === 0 ? last : marked - 1,
      Home: 0,
      End: last,
    }[event.key];
    if (target !== undefined) setMarked(target);
    else if (event.key === "Enter" || event.key === " ") onChoose(options[marked]!);
    else if (event.key === "Tab") onClose();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div
      ref={list}
      role="listbox"
      tabIndex={0}
      aria-label={t("compose.from")}
      aria-activedescendant={`${id}-${marked}`}
      onKeyDown={onKeyDown}
      className="max-h-80 min-w-72 overflow-y-auto p-1 focus-visible:outline-none"
    >
      {options.map((option, position) => (
        <div key={`${option.accountId}:${option.email}`}>
          {grouped && option.accountId !== options[position - 1]?.accountId && (
            <div className="flex items-center gap-2 px-2 pt-2 pb-1 text-xs font-medium text-muted">
              <Dot color={option.color} />
              {option.accountName}
            </div>
          )}
          {/* biome-ignore lint/a11y/useFocusableInteractive: the list has the focus and takes the keys */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
          <div
            id={`${id}-${position}`}
            role="option"
            aria-selected={option === current}
            onMouseMove={() => setMarked(position)}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChoose(option)}
            className={classes(
              "flex items-center gap-2 rounded-md px-2 py-1.5 text-sm",
              position === marked && "bg-hover",
            )}
          >
            <Check
              aria-hidden
              className={classes("size-4 shrink-0 text-accent", option !== current && "invisible")}
            />
            <span className="truncate">{option.label}</span>
          </div>
        </div>
      ))}
    </div>
  );
}
