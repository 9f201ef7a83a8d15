import { create } from "zustand";
import type { SearchSpec } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/** The search that AI built from plain words, kept until its bar closes; "loading" while it is being built. */
export const useAiSearch = create<{ spec: SearchSpec | "loading" | null }>(() => ({ spec: null }));

export const setAiSearch = (spec: SearchSpec | "loading" | null): void => useAiSearch.setState({ spec });

// Leaving the list clears the search.
useStore.subscribe((now, before) => now.route !== before.route && setAiSearch(null));
