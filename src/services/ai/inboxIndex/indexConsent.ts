import type { AiContext } from "../aiContext";
import { embedSource } from "./embedSource";

/** The outside service that the index was turned on for, if any. */
const AGREED_KEY = "ai.index.service";

/** Turning the index on is the user's consent to the source that the switch names at that moment. */
export function recordConsent(ai: AiContext): void {
  ai.store.setKv(AGREED_KEY, outsideService(ai));
}

/** Turns the index off when its source has become an outside service, or a different one. Returns whether it did. */
export function turnOffIfSourceChanged(ai: AiContext): boolean {
  const { store, preferences, emit } = ai;
  if (!preferences.index.enabled) return false;
  const service = outsideService(ai);
  if (service === store.getKv<string | null>(AGREED_KEY, null)) return false;
  store.deleteKv(AGREED_KEY);
  // Texts that stay on this computer need no consent.
  if (service === null) return false;
  store.setSettings({ ai: { ...preferences, index: { ...preferences.index, enabled: false } } });
  emit("ai:indexTurnedOff", {});
  return true;
}

const outsideService = (ai: AiContext) => embedSource(ai)?.outsideService ?? null;
