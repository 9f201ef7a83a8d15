import { useStore } from "../store/store";

/** Whether an open message takes the list's place: where one of them is shown at a time, and in small windows. */
export function coversList(): boolean {
  const pane = useStore.getState().settings?.readingPane;
  return pane === "off" || (pane !== "bottom" && !matchMedia("(width >= 72rem)").matches);
}
