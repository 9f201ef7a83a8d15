import { useEffect, useRef, useState } from "react";

const HOVER_OPEN_MS = 450;
const HOVER_CLOSE_MS = 220;

type Mode = "closed" | "peek" | "pinned";

/** Closes the one popover that is open in the window. */
let closeCurrent: (() => void) | null = null;

/** Whether the details are open: temporarily, while the pointer is over them or their button, or pinned. */
export function useDetailsPopover(opensOnHover: boolean) {
  const [mode, setMode] = useState<Mode>("closed");
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const close = useRef(() => {
    clearTimeout(timer.current);
    setMode("closed");
  }).current;

  useEffect(
    () => () => {
      clearTimeout(timer.current);
      if (closeCurrent === close) closeCurrent = null;
    },
    [close],
  );

  const schedule = (ms: number, run: () => void) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(run, ms);
  };
  const open = (next: "peek" | "pinned") => {
    clearTimeout(timer.current);
    if (closeCurrent !== close) closeCurrent?.();
    closeCurrent = close;
    setMode(next);
  };

  return {
    mode,
    close,
    pin: () => open("pinned"),
    onPointerEnter() {
      clearTimeout(timer.current);
      if (opensOnHover && mode === "closed") schedule(HOVER_OPEN_MS, () => open("peek"));
    },
    onPointerLeave() {
      clearTimeout(timer.current);
      if (mode === "peek") schedule(HOVER_CLOSE_MS, close);
    },
  };
}
