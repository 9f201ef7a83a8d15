import { useEffect, useMemo, useRef, useState } from "react";
import { type Translate, useT } from "../i18n/useT";
import { usePalette } from "../theme/usePalette";
import { adaptForDark } from "./html/adaptForDark";
import { type FoldLabels, foldToken, pillAt, setQuoteOpen } from "./html/foldMarkup";
import { frameContentHeight, frameDocument, shows } from "./html/frameDocument";
import { isMismatched, mayOpen } from "./html/links";
import type { CleanBody } from "./html/prepareBody";

/** Toggles the earlier messages of the focused card. */
export const QUOTE_TOGGLE_EVENT = "nuvelo:quote-toggle";

const MIN_HEIGHT = 120;
const MAX_HEIGHT = 60_000;

let frames = 0;

export interface MailFrameProps {
  body: CleanBody;
  dark: boolean;
  focused?: boolean;
  onInteract?: () => void;
  /** Called for a link that shows another site than it opens. */
  onSuspiciousLink: (link: SuspiciousLink) => void;
}

export interface SuspiciousLink {
  text: string;
  href: string;
}

export function foldLabels(t: Translate): FoldLabels {
  return { show: t("reading.showEarlier"), hide: t("reading.hideEarlier") };
}

/**
 * Shows a mail in a frame without scripts. The page works on the frame's document from outside: it adapts the
 * colours, follows the height and takes over every click.
 */
export function MailFrame(props: MailFrameProps) {
  const { body, dark, focused = false } = props;
  const t = useT();
  const { ash } = usePalette();
  const frame = useRef<HTMLIFrameElement>(null);
  const [token] = useState(foldToken);
  const [height, setHeight] = useState(240);
  const [readySequence, setReadySequence] = useState(0);
  const quoteOpen = useRef(false);
  const latest = useRef({ ...props, labels: foldLabels(t) });
  latest.current = { ...props, labels: foldLabels(t) };

  const built = useMemo(() => {
    const sequence = ++frames;
    const fold = { labels: latest.current.labels, token };
    return { sequence, html: frameDocument(body, { dark, ash }, fold, sequence) };
  }, [body, dark, ash, token]);

  useEffect(() => {
    const element = frame.current!;
    const toggleQuote = (doc: Document) => {
      const open = setQuoteOpen(doc, token, "toggle", latest.current.labels);
      if (open !== null) quoteOpen.current = open;
    };

    const setUp = (doc: Document) => {
      if (dark) {
        try {
          adaptForDark(doc, doc.defaultView!);
        } catch {
          // An unadapted mail is still better than none.
        }
      }
      setReadySequence(built.sequence);
      if (quoteOpen.current) setQuoteOpen(doc, token, true, latest.current.labels, true);

      let fitted = 0;
      let bottom = -1;
      const adjust = () => {
        // Measuring lays the whole mail out again, so it is done only when something has grown or shrunk.
        const now = doc.body.getBoundingClientRect().bottom;
        if (now === bottom && doc.documentElement.scrollHeight <= fitted) return;
        bottom = now;
        const content = frameContentHeight(element, doc) + 8;
        fitted = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, content));
        setHeight(fitted);
      };
      adjust();
      const sizes = new ResizeObserver(adjust);
      const ended = new AbortController();
      const { signal } = ended;
      sizes.observe(doc.documentElement);
      sizes.observe(doc.body);
      doc.addEventListener("load", adjust, { capture: true, signal });
      doc.addEventListener("error", adjust, { capture: true, signal });
      doc.fonts.ready.then(adjust);

      const press = () => {
        // Menus of the page close on a press outside them, and a press in here does not reach the page by itself.
        element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
        element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
        latest.current.onInteract?.();
      };
      doc.addEventListener("pointerdown", press, { signal });
      const key = (event: KeyboardEvent) => {
        if (event.key !== '"' || event.ctrlKey || event.metaKey || event.altKey) return;
        event.preventDefault();
        latest.current.onInteract?.();
        toggleQuote(doc);
      };
      doc.addEventListener("keydown", key, { signal });
      const followLink = (event: MouseEvent) => {
        const target = event.target as Element;
        if (pillAt(target, token)) {
          event.preventDefault();
          if (event.button === 0) toggleQuote(doc);
          return;
        }
        const link = target.closest("a");
        if (!link) return;
        event.preventDefault();
        if (event.button < 2) openLink(link, latest.current.onSuspiciousLink);
      };
      doc.addEventListener("click", followLink, { signal });
      // A middle click would open the address in a window of its own, past every check.
      doc.addEventListener("auxclick", followLink, { signal });
      return () => {
        ended.abort();
        sizes.disconnect();
      };
    };

    let tearDown: (() => void) | undefined;
    let nextLook = 0;
    const look = () => {
      cancelAnimationFrame(nextLook);
      if (tearDown) return;
      const doc = element.contentDocument;
      if (shows(doc, built.sequence)) tearDown = setUp(doc);
      else nextLook = requestAnimationFrame(look);
    };
    look();
    element.addEventListener("load", look);
    return () => {
      cancelAnimationFrame(nextLook);
      element.removeEventListener("load", look);
      tearDown?.();
    };
  }, [built, dark, token]);

  useEffect(() => {
    if (!focused || !body.quoted) return;
    const toggle = () => {
      const doc = frame.current?.contentDocument;
      const open = doc && setQuoteOpen(doc, token, "toggle", latest.current.labels);
      if (typeof open === "boolean") quoteOpen.current = open;
    };
    window.addEventListener(QUOTE_TOGGLE_EVENT, toggle);
    return () => window.removeEventListener(QUOTE_TOGGLE_EVENT, toggle);
  }, [focused, body.quoted, token]);

  const ready = !dark || readySequence === built.sequence;
  return (
    <iframe
      ref={frame}
      title={t("frame.title")}
      className="mail-frame block w-full border-0"
      sandbox="allow-same-origin"
      srcDoc={built.html}
      data-dark={dark ? "adapted" : "light"}
      style={{ height, visibility: ready ? "visible" : "hidden" }}
    />
  );
}

function openLink(link: HTMLAnchorElement, onSuspiciousLink: (link: SuspiciousLink) => void): void {
  const href = link.getAttribute("href") ?? "";
  if (!mayOpen(href)) return;
  const text = link.textContent.trim();
  if (isMismatched(text, href)) onSuspiciousLink({ text, href });
  else mail.shell.openExternal(href);
}
