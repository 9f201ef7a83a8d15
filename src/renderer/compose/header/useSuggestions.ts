import { useEffect, useRef, useState } from "react";
import type { ContactSuggestion } from "../../../common/records/contacts";
import type { EmailAddress } from "../../../common/records/messages";

const DELAY_MS = 90;

export type SuggestContacts = (prefix: string) => Promise<ContactSuggestion[]>;

interface Suggestions {
  /** The text that these suggestions were requested for. */
  query: string;
  list: ContactSuggestion[];
}
const NONE: Suggestions = { query: "", list: [] };

/** The people who match the typed text, except those who are already recipients. */
export function useSuggestions(
  text: string,
  recipients: readonly EmailAddress[],
  suggest: SuggestContacts,
  onAnswer: () => void,
): Suggestions {
  const [suggestions, setSuggestions] = useState(NONE);
  const latestRequest = useRef(0);
  const latestOnAnswer = useRef(onAnswer);
  latestOnAnswer.current = onAnswer;

  useEffect(() => {
    const query = text.trim();
    const request = ++latestRequest.current;
    if (!query) {
      setSuggestions(NONE);
      return;
    }
    const recipientEmails = new Set(recipients.map(({ email }) => email.toLowerCase()));
    const timer = setTimeout(async () => {
      const found = await suggest(query).catch(() => []);
      if (request !== latestRequest.current) return;
      setSuggestions({ query, list: found.filter(({ email }) => !recipientEmails.has(email.toLowerCase())) });
      latestOnAnswer.current();
    }, DELAY_MS);
    return () => clearTimeout(timer);
  }, [text, recipients, suggest]);

  return suggestions;
}
