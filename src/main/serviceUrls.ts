import type { MailDb } from "../core/mailDb";
import type { SecretStore } from "../core/secrets/secretStore";

interface ServiceUrls {
  tracking: string | null;
  aiGateway: string | null;
}

/** Service addresses from the environment replace the stored ones. The old address's key is deleted. */
export function applyServiceUrls(
  db: Pick<MailDb, "getSettings" | "setSettings">,
  secrets: Pick<SecretStore, "delete">,
  { tracking, aiGateway }: ServiceUrls,
): void {
  const { trackingServiceUrl, ai } = db.getSettings();
  if (tracking && tracking !== trackingServiceUrl) {
    db.setSettings({ trackingServiceUrl: tracking });
    secrets.delete("tracking.apiKey");
  }
  if (aiGateway && aiGateway !== ai.gatewayUrl) {
    db.setSettings({ ai: { ...ai, gatewayUrl: aiGateway } });
    secrets.delete("ai.gateway.token");
  }
}
