import type { SecretStore } from "../core/secrets/secretStore";
import type { MailDb } from "../core/store/mailDb";

/** Service addresses from the environment replace the stored ones; the old address's key goes with it. */
export function applyAddressOverrides(
  db: Pick<MailDb, "getSettings" | "setSettings">,
  secrets: Pick<SecretStore, "delete">,
  variables: Record<string, string | undefined>,
): void {
  const { trackingServiceUrl, ai } = db.getSettings();
  const { NUVELOMAIL_TRACKING_URL: tracking, NUVELOMAIL_AI_URL: gatewayUrl } = variables;
  if (tracking && tracking !== trackingServiceUrl) {
    db.setSettings({ trackingServiceUrl: tracking });
    secrets.delete("tracking.apiKey");
  }
  if (gatewayUrl && gatewayUrl !== ai.gatewayUrl) {
    db.setSettings({ ai: { ...ai, gatewayUrl } });
    secrets.delete("ai.gateway.token");
  }
}
