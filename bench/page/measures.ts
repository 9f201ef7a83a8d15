/** These functions run in the page. Each is serialised separately, so it can't use anything outside itself. */

interface PageUnderTest {
  mail: {
    messages: { setFlags(ids: string[], patch: object, options: object): Promise<void> };
    on(event: string, callback: () => void): () => void;
  };
  /** The longest time for which the page was blocked since the previous call. */
  longestTask: () => number;
}

export function watchTasks(): void {
  const { port1, port2 } = new MessageChannel();
  let last = performance.now();
  let longest = 0;
  port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    port2.postMessage(null);
  };
  port2.postMessage(null);
  Object.assign(globalThis, {
    longestTask() {
      const result = longest;
      longest = 0;
      return result;
    },
  });
}

/**
 * Stars a message without going through the list. The list reloads once the core has reported no change for
 * `wait`; `painted` is the time from then until the row shows the star.
 */
export async function changeOneRow(wait: number): Promise<{ painted: number; task: number }> {
  const { mail, longestTask } = globalThis as unknown as PageUnderTest;
  const row = document.querySelector<HTMLElement>("[role=row]")!;
  const star = () => row.querySelector("[aria-pressed]")!.getAttribute("aria-pressed");
  const before = star();
  longestTask();
  const told: number[] = [];
  const stop = mail.on("messages:changed", () => void told.push(performance.now()));
  await mail.messages.setFlags([row.dataset.id!], { flagged: before !== "true" }, { undoable: false });
  await new Promise<void>((resolve) => {
    const look = () => requestAnimationFrame(star() === before ? look : () => resolve());
    look();
  });
  stop();
  const since = told.map((time) => performance.now() - time - wait).filter((time) => time >= 0);
  return { painted: Math.min(...since), task: longestTask() };
}

/** Opens the next message by its shortcut; resolves when the end of the message is in its frame. */
export async function openNext(): Promise<number> {
  const rows = [...document.querySelectorAll<HTMLElement>("[role=row]")];
  const next = rows[rows.findIndex((row) => row.ariaSelected === "true") + 1]!;
  const ending = `End of issue ${/Issue (\d+)/.exec(next.textContent)![1]}.`;
  const start = performance.now();
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "j" }));
  await new Promise<void>((resolve) => {
    const look = () => {
      const frame = document.querySelector<HTMLIFrameElement>("article iframe");
      const last = frame?.contentDocument?.body?.lastElementChild;
      const there = last?.textContent === ending && frame!.offsetHeight > 1000;
      requestAnimationFrame(there ? () => resolve() : look);
    };
    look();
  });
  return performance.now() - start;
}

/** Scrolls down by `rows` rows, at the speed of a mouse wheel. */
export async function scrollThrough(rows: number): Promise<{ slow: number; slowest: number }> {
  const list = document.querySelector("[data-message-list]")!.parentElement!;
  const rowHeight = document.querySelector("[role=row]")!.parentElement!.offsetHeight;
  const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
  let last = await frame();
  const result = { slow: 0, slowest: 0 };
  while (list.scrollTop < rows * rowHeight - list.clientHeight) {
    list.scrollTop += 240;
    const now = await frame();
    result.slowest = Math.max(result.slowest, Math.round(now - last));
    if (now - last > 50) result.slow++;
    last = now;
  }
  return result;
}
