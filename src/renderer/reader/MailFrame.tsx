import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useT } from "../i18n/useT";
import { usePalette } from "../theme/usePalette";
import { adaptForDark } from "./html/adaptForDark";
import { foldToken, setQuoteOpen } from "./html/foldMarkup";
import { frameDocument } from "./html/frameDocument";
import { followHeight, type SuspiciousLink, takeOverInput } from "./html/liveFrame";
import type { CleanBody } from "./html/prepareBody";

/** Toggles the earlier messages of the focused card. */
export const QUOTE_TOGGLE_EVENT = "nuvelo:quote-toggle";

interface MailFrameProps {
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
  const t = useT();
  const { ash } = usePalette();
  const frame = useRef<HTMLIFrameElement>(null);
  const [token] = useState(foldToken);
  const [height, setHeight] = useState(240);
  const quoteOpen = useRef(false);
  const labels = { show: t("reading.showEarlier"), hide: t("reading.hideEarlier") };
  const latest = useRef({ ...props, labels });
  latest.current = { ...props, labels };

  const [toggleQuote] = useState(() => () => {
    const doc = frame.current?.contentDocument;
    const open = doc && setQuoteOpen(doc, token, "toggle", latest.current.labels);
    if (typeof open === "boolean") quoteOpen.current = open;
  });

  // Written straight into the empty frame, the mail has its colours and its height before anything is painted.
  useLayoutEffect(() => {
    const element = frame.current!;
    const doc = element.contentDocument!;
    const fold = { labels: latest.current.labels, token };
    doc.open();
    doc.write(frameDocument(body, { dark, ash }, fold));
    doc.close();
    if (dark) adaptQuietly(doc);
    if (quoteOpen.current) setQuoteOpen(doc, token, true, latest.current.labels, true);
    const stopFollowing = followHeight(element, doc, setHeight);
    const giveBack = takeOverInput(element, doc, token, {
      onInteract: () => latest.current.onInteract(),
      onToggleQuote: toggleQuote,
      onSuspiciousLink: (link) => latest.current.onSuspiciousLink(link),
    });
    return () => {
      stopFollowing();
      giveBack();
    };
  }, [body, dark, ash, token, toggleQuote]);

  useEffect(() => {
    if (!focused || !body.quoted) return;
    window.addEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
    return () => window.removeEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
  }, [focused, body.quoted, toggleQuote]);

  return (
    <iframe
      // A document keeps the strictest policy it ever had, so pictures that are allowed now need a fresh frame.
      key={String(body.remotePictures)}
      ref={frame}
      title={t("frame.title")}
      className="mail-frame block w-full border-0"
      sandbox="allow-same-origin"
      data-dark={dark ? "adapted" : "light"}
      style={{ height }}
    />
  );
}

function adaptQuietly(doc: Document): void {
  try {
    adaptForDark(doc, doc.defaultView!);
  } catch {
    // An unadapted mail is still better than none.
  }
}
