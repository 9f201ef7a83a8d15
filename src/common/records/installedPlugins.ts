export interface PluginRecord {
  id: string;
  version: string;
  /** The validated manifest. */
  manifest: Record<string, unknown>;
  granted: string[];
  enabled: boolean;
  source: string;
  path: string;
  signedBy: string | null;
  installedAt: string;
  updatedAt: string;
  killedReason: string | null;
  lastError: string | null;
}
