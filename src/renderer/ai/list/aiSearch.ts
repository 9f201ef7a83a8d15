import { create } from "zustand";
import type { SearchSpec } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/** The search that AI built from plain words, kept until its bar closes; "coming" while it is being built. */
export const useAiSearch = create<{ spec: SearchSpec | "coming" | null }>(() => ({ spec: null }));

export const setAiSearch = (spec: SearchSpec | "coming" | null): void => useAiSearch.setState({ spec });

// Leaving the list clears the search.
useStore.subscribe((now, before) => now.route !== before.route && setAiSearch(null));
