import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { LockState } from "../../common/records/security";
import { restoreFocus } from "../ui/focusMemory";
import { keepFocus } from "../ui/keepFocus";
import { useModalStack } from "../ui/openModals";
import { UnlockForm } from "./UnlockForm";

/** Covers the whole window while the app is locked, and blocks sight, clicks and typing behind it. */
export function LockScreen() {
  const [state, setState] = useState<LockState | null>(null);
  const [changes, setChanges] = useState(0);
  const focusedBeforeLock = useRef<Element | null>(null);
  const refresh = useCallback(async () => setState(await mail.security.lockState()), []);

  useEffect(() => {
    void refresh();
    return mail.on("lock:changed", async ({ locked }) => {
      // Remember the focus now, since the page behind is about to lose it.
      if (locked) focusedBeforeLock.current = document.activeElement;
      const next = await mail.security.lockState();
      setState(next);
      setChanges((count) => count + 1);
    });
  }, [refresh]);

  // Restore the focus as the lock lifts, or further typing would trigger the shortcuts that file mail.
  const isLifted = state?.locked === false;
  useLayoutEffect(() => {
    if (!isLifted) return;
    restoreFocus(null, focusedBeforeLock.current, { preventScroll: false });
    focusedBeforeLock.current = null;
  }, [isLifted]);

  if (!state?.locked) return null;
  return (
    <Cover>
      {/* A fresh form for every lock: no typed PIN outlives it. */}
      <UnlockForm key={changes} state={state} refresh={refresh} />
    </Cover>
  );
}

/** Uses a native dialog, not `Modal`: it makes everything else inert, even elements that open later or by mistake. */
function Cover({ children }: { children: ReactNode }) {
  // Counts the cover as a modal, which turns off the shortcuts of the page behind.
  useModalStack();
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    const element = dialog.current!;
    element.showModal();
    return () => element.close();
  }, []);
  return (
    <dialog
      ref={dialog}
      aria-labelledby="lock-title"
      // Escape must not lift the cover.
      {...{ closedby: "none" }}
      onMouseDown={(event) => !(event.target instanceof HTMLInputElement) && keepFocus(event)}
      className="fixed inset-0 m-0 grid size-full max-h-none max-w-none content-start justify-items-center overflow-y-auto bg-[var(--canvas-solid,var(--canvas))] px-6 pt-[28vh] pb-6 text-ink focus-visible:outline-none"
    >
      {children}
    </dialog>
  );
}
