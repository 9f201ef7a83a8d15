import { useEffect, useMemo, useRef, useState } from "react";
import { useT } from "../i18n/useT";
import { usePalette } from "../theme/usePalette";
import { adaptForDark } from "./html/adaptForDark";
import { foldToken, setQuoteOpen } from "./html/foldMarkup";
import { frameDocument, shows } from "./html/frameDocument";
import { followHeight, type SuspiciousLink, takeOverInput } from "./html/liveFrame";
import type { CleanBody } from "./html/prepareBody";

/** Toggles the earlier messages of the focused card. */
export const QUOTE_TOGGLE_EVENT = "nuvelo:quote-toggle";

let frames = 0;

export interface MailFrameProps {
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
  const [ready, setReady] = useState(0);
  const quoteOpen = useRef(false);
  const labels = { show: t("reading.showEarlier"), hide: t("reading.hideEarlier") };
  const latest = useRef({ ...props, labels });
  latest.current = { ...props, labels };

  const { sequence, html } = useMemo(() => {
    const next = ++frames;
    const fold = { labels: latest.current.labels, token };
    return { sequence: next, html: frameDocument(body, { dark, ash }, fold, next) };
  }, [body, dark, ash, token]);

  const [toggleQuote] = useState(() => () => {
    const doc = frame.current?.contentDocument;
    const open = doc && setQuoteOpen(doc, token, "toggle", latest.current.labels);
    if (typeof open === "boolean") quoteOpen.current = open;
  });

  useEffect(() => {
    const element = frame.current!;
    const stops: (() => void)[] = [];
    let nextLook = 0;
    const look = () => {
      cancelAnimationFrame(nextLook);
      const doc = element.contentDocument;
      if (stops.length > 0) return;
      if (!shows(doc, sequence)) {
        nextLook = requestAnimationFrame(look);
        return;
      }
      if (dark) adaptQuietly(doc);
      if (quoteOpen.current) setQuoteOpen(doc, token, true, latest.current.labels, true);
      setReady(sequence);
      stops.push(
        followHeight(element, doc, setHeight),
        takeOverInput(element, doc, token, {
          onInteract: () => latest.current.onInteract(),
          onToggleQuote: toggleQuote,
          onSuspiciousLink: (link) => latest.current.onSuspiciousLink(link),
        }),
      );
    };
    look();
    element.addEventListener("load", look);
    return () => {
      cancelAnimationFrame(nextLook);
      element.removeEventListener("load", look);
      for (const stop of stops) stop();
    };
  }, [sequence, dark, token, toggleQuote]);

  useEffect(() => {
    if (!focused || !body.quoted) return;
    window.addEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
    return () => window.removeEventListener(QUOTE_TOGGLE_EVENT, toggleQuote);
  }, [focused, body.quoted, toggleQuote]);

  return (
    <iframe
      ref={frame}
      title={t("frame.title")}
      className="mail-frame block w-full border-0"
      sandbox="allow-same-origin"
      srcDoc={html}
      data-dark={dark ? "adapted" : "light"}
      // A dark mail stays out of sight until its colours are adapted.
      style={{ height, visibility: dark && ready !== sequence ? "hidden" : "visible" }}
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
