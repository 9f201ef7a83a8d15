import { useEffect, useRef, useState } from "react";
import type { ContactSuggestion } from "../../../common/records/contacts";
import type { EmailAddress } from "../../../common/records/messages";

const DELAY_MS = 90;

interface Suggestions {
  /** The text that these suggestions were requested for. */
  query: string;
  list: ContactSuggestion[];
}
const NONE: Suggestions = { query: "", list: [] };

/** The people who match the typed text, except those who are already recipients. */
export function useSuggestions(text: string, recipients: EmailAddress[], onAnswer: () => void): Suggestions {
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
    const timer = setTimeout(async () => {
      const list = await mail.compose.suggest(query, recipients).catch(() => []);
      if (request !== latestRequest.current) return;
      setSuggestions({ query, list });
      latestOnAnswer.current();
    }, DELAY_MS);
    return () => clearTimeout(timer);
  }, [text, recipients]);

  return suggestions;
}
