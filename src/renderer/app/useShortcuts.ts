import { useEffect } from "react";
import { shortcutFor } from "../actions/shortcuts";
import { useStore } from "../store/store";
import { isTextField } from "../ui/isTextField";
import { isModalOpen } from "../ui/openModals";

/** Enter or the space bar on a focused button or link belongs to that control. */
function pressesControl(event: KeyboardEvent): boolean {
  return (
    ["Enter", " "].includes(event.key) &&
    event.target instanceof Element &&
    event.target.closest("button, a") !== null
  );
}

function onKeyDown(event: KeyboardEvent): void {
  const { locked, showWizard, menu, route, setRoute } = useStore.getState();
  const covered = locked || showWizard || menu !== null || isModalOpen();
  if (covered || isTextField(event.target) || pressesControl(event)) return;
  if (route === "mail") pressShortcut(event);
  else if (event.key === "Escape") setRoute("mail");
}

function pressShortcut(event: KeyboardEvent): void {
  const { onPress, repeats } = shortcutFor(event) ?? {};
  // A key that is held down must not file one message after the other.
  if (!onPress || (event.repeat && !repeats)) return;
  void onPress(event);
}

/** Handles the mail screen's shortcuts for the lifetime of the page. */
export function useShortcuts(): void {
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
}
