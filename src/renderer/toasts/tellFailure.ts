import { explainError } from "../store/explainError";
import { useStore } from "../store/store";

/** Says why something did not work. */
export function tellFailure(error: unknown): void {
  useStore.getState().showToast(explainError(error));
}
