import type { SecretStore } from "./secrets/secretStore";
import type { MailDb } from "./store/mailDb";

type Environment = Record<string, string | undefined>;

/** Copies variables of the former product to their current names; one that is set already wins. */
export function applyLegacyEnv(env: Environment): void {
  for (const [former, value] of Object.entries(env)) {
    const name = former
      .replace(/^ZM47MAIL_/, "NUVELOMAIL_")
      .replace(/^ZM47_PLUGIN_/, "NUVELOMAIL_PLUGIN_")
      .replaceAll("ZM47_ID", "QJ_ID");
    if (name !== former && value && env[name] === undefined) env[name] = value;
  }
}

/** Service addresses from the environment replace the stored ones; the old address's key goes with it. */
export function applyAddressOverrides(
  db: Pick<MailDb, "getSettings" | "setSettings">,
  secrets: Pick<SecretStore, "delete">,
  env: Environment,
): void {
  const { trackingServiceUrl, ai } = db.getSettings();
  const { NUVELOMAIL_TRACKING_URL: tracking, NUVELOMAIL_AI_URL: gatewayUrl } = env;
  if (tracking && tracking !== trackingServiceUrl) {
    db.setSettings({ trackingServiceUrl: tracking });
    secrets.delete("tracking.apiKey");
  }
  if (gatewayUrl && gatewayUrl !== ai.gatewayUrl) {
    db.setSettings({ ai: { ...ai, gatewayUrl } });
    secrets.delete("ai.gateway.token");
  }
}
