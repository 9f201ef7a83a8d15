import { type ClipboardEvent, type KeyboardEvent, useRef, useState } from "react";
import type { ContactSuggestion } from "../../../common/records/contacts";
import type { EmailAddress } from "../../../common/records/messages";
import { isValidEmail, parseAddresses } from "../../format/addresses";
import { type Suggest, useSuggestions } from "./useSuggestions";

/** These end an address that was typed out. */
const ENDING_KEYS = ["Enter", "Tab", ",", ";"];

const isAmong = (people: readonly EmailAddress[], { email }: EmailAddress) =>
  people.some((known) => known.email.toLowerCase() === email.toLowerCase());

/** The text in an address field, and how it becomes recipients: by keys, a paste or a choice from the address book. */
export function useAddressEntry(
  value: EmailAddress[],
  onChange: (value: EmailAddress[]) => void,
  suggest: Suggest,
) {
  const [text, setText] = useState("");
  const [active, setActive] = useState(0);
  const [open, setOpen] = useState(true);
  const suggestions = useSuggestions(text, value, suggest, () => {
    setActive(0);
    setOpen(true);
  });
  // Who has written out an address means that one, not somebody else whose name and company it fits, too.
  const written = parseAddresses(text)
    .find(({ email }) => isValidEmail(email))
    ?.email.toLowerCase();
  const list = text.trim() ? suggestions.list.filter(({ email }) => email.startsWith(written ?? "")) : [];
  const shown = open && list.length > 0;

  const latest = useRef(value);
  latest.current = value;

  const add = (addresses: EmailAddress[]) => {
    const recipients = [...latest.current];
    for (const address of addresses) if (!isAmong(recipients, address)) recipients.push(address);
    if (recipients.length > latest.current.length) onChange(recipients);
  };
  const commit = (addresses: EmailAddress[]) => {
    add(addresses);
    setText("");
  };
  const commitText = () => commit(parseAddresses(text));
  const choose = ({ name, email }: ContactSuggestion) => commit([{ name, email }]);

  /** The list can still be the one for fewer letters, and its first person somebody else. */
  const isOutrun = suggestions.query !== text.trim();
  const commitBest = async (typed: string) => {
    setText("");
    const found = await suggest(typed).catch(() => []);
    const best = found.find((person) => !isAmong(latest.current, person));
    add(best ? [{ name: best.name, email: best.email }] : parseAddresses(typed));
  };

  /** Whether the key did something here. */
  function takeKey(key: string): boolean {
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step && list.length > 0) {
      if (step > 0) setOpen(true);
      setActive(Math.max(0, Math.min(list.length - 1, active + step)));
      return true;
    }
    const choosing = key === "Enter" || key === "Tab";
    if (choosing && text.trim() && isOutrun && !written) {
      void commitBest(text.trim());
      return true;
    }
    const chosen = shown && !isOutrun ? list[active] : undefined;
    if (chosen && choosing) {
      choose(chosen);
      return true;
    }
    if (text.trim() && ENDING_KEYS.includes(key)) {
      commitText();
      return true;
    }
    if (key === "Backspace" && text === "" && value.length > 0) onChange(value.slice(0, -1));
    return false;
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // These keys still belong to the word that an input method is putting together.
    if (event.nativeEvent.isComposing) return;
    const sends = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    if (sends) commitText();
    else if (takeKey(event.key)) event.preventDefault();
  };

  const onPaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData("text");
    const addresses = parseAddresses(text + pasted);
    if (addresses.length > 1 || (addresses.length === 1 && /[,;\n\r<]/.test(pasted))) {
      event.preventDefault();
      commit(addresses);
    }
  };

  return {
    list,
    shown,
    active,
    setActive,
    choose,
    close: () => setOpen(false),
    field: {
      value: text,
      onChange: (event: { target: { value: string } }) => setText(event.target.value),
      onKeyDown,
      onPaste,
      // Somebody may only look up the rest of the address in another program.
      onBlur: () => document.hasFocus() && text.trim() && commitText(),
    },
  };
}
