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
  const stopListening = display.onEvent(({ name, wid, overrideRedirect }) => {
    if (overrideRedirect) return;
    if (name === "CreateNotify") void checkOnceMapped(wid);
    if (name === "MapNotify") void check(wid);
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

  // A fast browser may have shown its window before we started to listen.
  void display.listWindows().then((windows) => windows.forEach((id) => void checkOnceMapped(id)));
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
