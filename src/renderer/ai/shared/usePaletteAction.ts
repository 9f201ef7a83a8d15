import { useEffect, useRef } from "react";
import type { MessageKey } from "../../../common/i18n/english";
import { registerActions } from "../../actions/action";

/** Adds a button's action to the command palette while the button is mounted. */
export function usePaletteAction(label: MessageKey, run: () => void): void {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => {
    registerActions(label, [{ id: label, label, places: ["palette"], run: () => latest.current() }]);
    return () => registerActions(label, []);
  }, [label]);
}
