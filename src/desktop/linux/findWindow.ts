import { readFileSync } from "node:fs";
import type { Display } from "./display";

/**
 * Looks for the window of a browser, which may not exist yet, and returns a function that ends the search. `onFound` is
 * called at once, without waiting for anything else: a window that is to be hidden would flash.
 */
export function findWindow(
  display: Display,
  pid: () => number | undefined,
  onFound: (id: number) => void,
): () => void {
  let isOver = false;
  const stopListening = display.onEvent((event) => {
    // A window that the window manager is just taking over is in no list until this one changes.
    if (display.isProperty(event, "_NET_CLIENT_LIST")) void checkAll();
    if (event.overrideRedirect) return;
    if (event.name === "CreateNotify") void checkOnceMapped(event.wid);
    if (event.name === "MapNotify") void check(event.wid);
  });
  const stop = () => {
    isOver = true;
    stopListening();
  };

  const checkOnceMapped = async (id: number) => {
    if (isOver) return;
    display.subscribeTo(id);
    if (await display.isMapped(id)) await check(id);
  };

  const check = async (id: number) => {
    const [owner] = await display.readNumbers(id, "_NET_WM_PID");
    if (isOver || owner === undefined || sessionOf(owner) !== pid()) return;
    stop();
    onFound(id);
  };

  const checkAll = async () => {
    for (const id of await display.listWindows()) void checkOnceMapped(id);
  };

  // A fast browser may have shown its window before we started to listen.
  void checkAll();
  return stop;
}

/** Each browser gets a session of its own, and shares it with a script that starts it and waits. */
function sessionOf(pid: number): number {
  try {
    return Number(/^NSsid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]);
  } catch {
    return 0;
  }
}
