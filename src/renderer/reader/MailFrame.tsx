import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { Suspect } from "../../common/records/suspects";
import { setQuoteOpen } from "../mailHtml/foldMarkup";
import { handleFrameInput, type SuspiciousLink } from "../mailHtml/handleFrameInput";
import { foldLabels, showFrame, type WrittenFrame } from "../mailHtml/mailFrames";
import type { CleanBody } from "../mailHtml/prepareBody";
import { suspectMailFrame } from "../recovery/suspectMailFrame";
import { suspectUntilPainted, withSuspect } from "../recovery/suspects";
import { usePalette } from "../theme/usePalette";

/** Shows or hides the quoted messages in the focused card. */
export const QUOTE_TOGGLE_EVENT = "nuvelo:quote-toggle";

interface MailFrameProps {
  /** Names the mail in case it hangs the page. */
  suspect: Suspect;
  body: CleanBody;
  dark: boolean;
  /** In the card that was opened or used last. */
  focused: boolean;
  onInteract: () => void;
  onSuspiciousLink: (link: SuspiciousLink) => void;
  onMailtoLink: (href: string) => void;
}

/**
 * Shows a mail in a frame without scripts. The page works on the frame's document from outside: it adapts the
 * colours, follows the height and takes over every click.
 */
export function MailFrame(props: MailFrameProps) {
  const { body, dark, focused } = props;
  // In the dark glass theme, a mail's page is warm grey.
  const { isDarkGlass } = usePalette();
  const container = useRef<HTMLDivElement>(null);
  const frame = useRef<WrittenFrame>(null);
  const quoteOpen = useRef(false);
  const latest = useRef(props);
  latest.current = props;

  const [toggleQuote] = useState(() => () => {
    // The token tells the app's own quote button from an imitation in the mail.
    const { doc, token } = frame.current!;
    suspectUntilPainted(latest.current.suspect);
    quoteOpen.current = setQuoteOpen(doc, token, "toggle", foldLabels()) ?? quoteOpen.current;
  });

  useLayoutEffect(() => {
    const { suspect } = latest.current;
    const options = { dark, isDarkGlass, quoteOpen: quoteOpen.current };
    const shown = withSuspect(suspect, () => showFrame(container.current!, body, options));
    const stopSuspecting = suspectMailFrame(shown.doc, suspect);
    frame.current = shown;
    const stopHandling = handleFrameInput(shown, {
      onInteract: () => latest.current.onInteract(),
      onToggleQuote: toggleQuote,
      onSuspiciousLink: (link) => latest.current.onSuspiciousLink(link),
      onMailtoLink: (href) => latest.current.onMailtoLink(href),
    });
    return () => {
      shown.stopTrackingHeight();
      stopHandling();
      stopSuspecting();
    };
  }, [body, dark, isDarkGlass, toggleQuote]);

  useEffect(() => {
    if (!focused || !body.quoted) return;
    window.addEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
    return () => window.removeEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
  }, [focused, body.quoted, toggleQuote]);

  return <div ref={container} />;
}
