import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { Drawn } from "../../common/records/drawing";
import { setQuoteOpen } from "../mailHtml/foldMarkup";
import { foldLabels, showFrame, type WrittenFrame } from "../mailHtml/mailFrames";
import type { CleanBody } from "../mailHtml/prepareBody";
import { type SuspiciousLink, takeOverInput } from "../mailHtml/takeOverInput";
import { markUntilPainted, workOn } from "../recovery/drawing";
import { markFrame } from "../recovery/markFrame";
import { usePalette } from "../theme/usePalette";

/** Toggles the earlier messages of the focused card. */
export const QUOTE_TOGGLE_EVENT = "nuvelo:quote-toggle";

interface MailFrameProps {
  /** Names the mail in case it hangs the page. */
  drawn: Drawn;
  body: CleanBody;
  dark: boolean;
  focused: boolean;
  onInteract: () => void;
  onSuspiciousLink: (link: SuspiciousLink) => void;
}

/**
 * Shows a mail in a frame without scripts. The page works on the frame's document from outside: it adapts the
 * colours, follows the height and takes over every click.
 */
export function MailFrame(props: MailFrameProps) {
  const { body, dark, focused } = props;
  const { ash } = usePalette();
  const place = useRef<HTMLDivElement>(null);
  const frame = useRef<WrittenFrame>(null);
  const quoteOpen = useRef(false);
  const latest = useRef(props);
  latest.current = props;

  const [toggleQuote] = useState(() => () => {
    const { doc, token } = frame.current!;
    markUntilPainted(latest.current.drawn);
    quoteOpen.current = setQuoteOpen(doc, token, "toggle", foldLabels()) ?? quoteOpen.current;
  });

  useLayoutEffect(() => {
    const { drawn } = latest.current;
    const look = { dark, ash, quoteOpen: quoteOpen.current };
    const shown = workOn(drawn, () => showFrame(place.current!, body, look));
    const unmark = markFrame(shown.doc, drawn);
    frame.current = shown;
    const giveBack = takeOverInput(shown, {
      onInteract: () => latest.current.onInteract(),
      onToggleQuote: toggleQuote,
      onSuspiciousLink: (link) => latest.current.onSuspiciousLink(link),
    });
    return () => {
      shown.stop();
      giveBack();
      unmark();
    };
  }, [body, dark, ash, toggleQuote]);

  useEffect(() => {
    if (!focused || !body.quoted) return;
    window.addEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
    return () => window.removeEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
  }, [focused, body.quoted, toggleQuote]);

  return <div ref={place} />;
}
