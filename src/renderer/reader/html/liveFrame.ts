import { pillAt } from "./foldMarkup";
import { frameContentHeight } from "./frameDocument";
import { isMismatched, mayOpen } from "./links";
import type { MailFrame } from "./mailFrames";

const MIN_HEIGHT = 120;
const MAX_HEIGHT = 60_000;

/** Makes a frame as tall as its mail, now and whenever that changes; the answer ends it. */
export function followHeight(frame: HTMLIFrameElement, doc: Document): () => void {
  let fitted = 0;
  let bottom = -1;
  const adjust = () => {
    // Measuring lays the whole mail out again, so it is done only when something has grown or shrunk.
    const now = doc.body.getBoundingClientRect().bottom;
    const isCut = doc.documentElement.scrollHeight > fitted;
    if (now === bottom && !isCut) return;
    bottom = now;
    const before = fitted;
    fitted = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, frameContentHeight(frame, doc) + 8));
    // A mail with parts as tall as their window grows with its frame: it never fits, and has to scroll inside.
    if (fitted === MAX_HEIGHT || (isCut && fitted === before)) doc.documentElement.style.overflowY = "auto";
    frame.style.height = `${fitted}px`;
  };
  adjust();
  let next = 0;
  // Not at once: a size that changes while sizes are being told counts as an error of the page.
  const sizes = new ResizeObserver(() => {
    next = requestAnimationFrame(adjust);
  });
  sizes.observe(doc.documentElement);
  sizes.observe(doc.body);
  doc.addEventListener("load", adjust, true);
  doc.addEventListener("error", adjust, true);
  doc.fonts.ready.then(adjust);
  return () => {
    sizes.disconnect();
    cancelAnimationFrame(next);
    doc.removeEventListener("load", adjust, true);
    doc.removeEventListener("error", adjust, true);
  };
}

export interface SuspiciousLink {
  text: string;
  href: string;
}

interface FrameHandlers {
  onInteract(): void;
  onToggleQuote(): void;
  /** A link that shows another site than it opens. */
  onSuspiciousLink(link: SuspiciousLink): void;
}

/** Takes over what a person does in a mail: nothing there acts by itself. The answer ends it. */
export function takeOverInput(
  { element, doc, token }: MailFrame,
  { onInteract, onToggleQuote, onSuspiciousLink }: FrameHandlers,
): () => void {
  const press = () => {
    // Menus of the page close on a press outside them, and a press in here does not reach the page by itself.
    element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
    element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    onInteract();
  };
  const key = (event: KeyboardEvent) => {
    if (event.key !== '"' || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    onInteract();
    onToggleQuote();
  };
  const click = (event: MouseEvent) => {
    const target = event.target as Element;
    const link = target.closest("a");
    const onPill = pillAt(target, token) !== null;
    if (!link && !onPill) return;
    event.preventDefault();
    if (onPill && event.button === 0) onToggleQuote();
    else if (link && event.button < 2) followLink(link, onSuspiciousLink);
  };
  const ended = new AbortController();
  const { signal } = ended;
  doc.addEventListener("pointerdown", press, { signal });
  doc.addEventListener("keydown", key, { signal });
  doc.addEventListener("click", click, { signal });
  // A middle click would open the address in a window of its own, past every check.
  doc.addEventListener("auxclick", click, { signal });
  return () => ended.abort();
}

function followLink(link: HTMLAnchorElement, onSuspiciousLink: FrameHandlers["onSuspiciousLink"]): void {
  const href = link.getAttribute("href") ?? "";
  if (!mayOpen(href)) return;
  const text = link.textContent.trim();
  if (isMismatched(text, href)) onSuspiciousLink({ text, href });
  else void mail.shell.openExternal(href);
}
