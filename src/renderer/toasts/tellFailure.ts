import { useStore } from "../store/store";

/** Reports why something failed. */
export const tellFailure = (error: unknown): void => useStore.getState().tellFailure(error);
