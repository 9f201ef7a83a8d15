import { useStore } from "../store/store";

/** Reports why something failed. */
export const showFailure = (error: unknown): void => useStore.getState().showFailure(error);
