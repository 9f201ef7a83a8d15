import { create } from "zustand";

export const useCommandPalette = create(() => ({ open: false }));
