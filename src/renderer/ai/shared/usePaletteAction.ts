import { useEffect, useRef } from "react";
import type { MessageKey } from "../../../common/i18n/english";
import { setActions } from "../../actions/action";

/** Adds a button's action to the command palette while the button is mounted. */
export function usePaletteAction(label: MessageKey, run: () => void): void {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => {
    setActions(label, [{ id: label, label, places: ["palette"], run: () => latest.current() }]);
    return () => setActions(label, []);
  }, [label]);
}
