import { waitUntilPainted } from "../../recovery/suspects";
import { isModalOpen } from "../../ui/openModals";

/**
 * A plug-in can scroll the settings, lengthen its error message or open a letter just before the user clicks in its
 * page. The click would then hit what has taken the page's place. So this file remembers for a moment where the
 * plug-ins' pages were, unless the user has moved them.
 */

const CHECK_MS = 100;
/** How long a click may still be meant for the page that was there, once the window shows something else. */
const MEMORY_MS = 500;
/** How long the window may go on moving after the user has scrolled, for example. */
const SETTLING_MS = 500;

const currentPlaces = new Map<Element, DOMRect>();
const formerPlaces = new Set<DOMRect>();
let lastActionAt = Number.NEGATIVE_INFINITY;

/** Watches a visible page until the returned function is called. */
export function watchPlace(page: Element): () => void {
  currentPlaces.set(page, page.getBoundingClientRect());
  const timer = setInterval(noteMoves, CHECK_MS);
  return () => {
    clearInterval(timer);
    currentPlaces.delete(page);
  };
}

function noteMoves(): void {
  const isMovedByUser = performance.now() - lastActionAt < SETTLING_MS;
  for (const [page, before] of currentPlaces) {
    const place = page.getBoundingClientRect();
    if (JSON.stringify(place) === JSON.stringify(before)) continue;
    currentPlaces.set(page, place);
    // Nobody clicks in a page behind a dialog, and its moves mustn't disable the dialog.
    const isBehind = isModalOpen() && !page.closest("[data-cover]");
    if (!isMovedByUser && !isBehind) void remember(before);
  }
}

async function remember(place: DOMRect): Promise<void> {
  formerPlaces.add(place);
  await waitUntilPainted();
  setTimeout(() => formerPlaces.delete(place), MEMORY_MS);
}

/** Called when a plug-in has opened something that may cover the pages. */
export function noteCovered(): void {
  for (const page of currentPlaces.keys()) void remember(page.getBoundingClientRect());
}

/** Called when the user does something that may move the pages, such as scrolling. */
export function noteAction(): void {
  lastActionAt = performance.now();
  formerPlaces.clear();
}

/** Whether a plug-in's page was there a moment ago. */
export function wasPageAt({ clientX: x, clientY: y }: MouseEvent): boolean {
  noteMoves();
  return [...formerPlaces].some(
    ({ left, right, top, bottom }) => left <= x && x < right && top <= y && y < bottom,
  );
}
