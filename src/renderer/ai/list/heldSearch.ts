import { create } from "zustand";
import type { SearchSpec } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/** The search that AI built from plain words, kept until its bar closes; "coming" while it is being built. */
export const useHeldSearch = create<{ spec: SearchSpec | "coming" | null }>(() => ({ spec: null }));

export const setHeldSearch = (spec: SearchSpec | "coming" | null): void => useHeldSearch.setState({ spec });

// Leaving the list clears the search.
useStore.subscribe((now, before) => now.route !== before.route && setHeldSearch(null));
