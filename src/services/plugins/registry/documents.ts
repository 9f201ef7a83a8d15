import { z } from "zod";
import { compareSemver } from "../../../common/plugins/versions";
import type { CatalogueDocument } from "../../../common/records/plugins";
import { readJson } from "../../../core/readResponse";
import { verifyDocument } from "../../../core/signedDocument";

const RESPONSE_TIMEOUT_MS = 15_000;

/** Additional fields are passed through for the screens. */
const catalogue = z.looseObject({
  v: z.literal(1),
  updatedAt: z.string(),
  plugins: z.array(
    z.looseObject({
      id: z.string(),
      name: z.string(),
      version: z.string(),
      download: z.string(),
      sha256: z.string(),
      permissions: z.array(z.unknown()),
    }),
  ),
});

const killSwitch = z.object({
  v: z.literal(1),
  updatedAt: z.string(),
  entries: z.array(
    z.object({
      id: z.string(),
      /** "*" for all, or versions such as "1.2.0", "<=1.2.0" and "<1.2.0". */
      versions: z.union([z.literal("*"), z.array(z.string())]),
      reason: z.string(),
    }),
  ),
});
export type KillSwitchDocument = z.output<typeof killSwitch>;

/** Fetches the registry's signed documents. Error messages are short codes, such as "offline" or "bad-signature". */
export class RegistryDocuments {
  constructor(
    readonly registryUrl: string,
    private readonly publicKeyPem: string,
  ) {}

  async fetchCatalogue(): Promise<CatalogueDocument> {
    return (await this.fetch("/v1/index.json", catalogue, { mayTakeLong: true })) as CatalogueDocument;
  }

  fetchKillSwitch(): Promise<KillSwitchDocument> {
    return this.fetch("/v1/killswitch.json", killSwitch);
  }

  /** The address of a picture or package that a document names. */
  resolveUrl(pathOrUrl: string): string {
    if (/^https?:\/\//i.test(pathOrUrl)) return pathOrUrl;
    return `${this.registryUrl}/${pathOrUrl.replace(/^\/+/, "")}`;
  }

  private async fetch<S extends z.ZodType>(
    path: string,
    shape: S,
    options?: { mayTakeLong: boolean },
  ): Promise<z.output<S>> {
    const verdict = verifyDocument(await fetchDocument(this.registryUrl + path, options), this.publicKeyPem);
    if (!verdict.ok) throw new Error(verdict.reason === "malformed" ? "malformed" : "bad-signature");
    const { success, data } = shape.safeParse(verdict.body);
    if (!success) throw new Error("malformed");
    return data;
  }
}

async function fetchDocument(url: string, { mayTakeLong = false } = {}): Promise<unknown> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), RESPONSE_TIMEOUT_MS);
  const fail = (reason: string) => () => {
    throw new Error(reason);
  };
  try {
    const response = await fetch(url, {
      headers: { accept: "application/json" },
      signal: controller.signal,
    }).catch(fail("offline"));
    // Once the response has started, a long document may take a while on a slow connection.
    if (mayTakeLong) clearTimeout(timer);
    if (!response.ok) throw new Error(`http-${response.status}`);
    return await readJson(response).catch(fail("offline"));
  } finally {
    clearTimeout(timer);
  }
}

/** Why a version is withdrawn; null while it isn't. */
export function findWithdrawalReason(
  document: KillSwitchDocument | null,
  plugin: { id: string; version: string },
): string | null {
  const entry = document?.entries.find(
    ({ id, versions }) => id === plugin.id && isListed(versions, plugin.version),
  );
  return entry?.reason ?? null;
}

function isListed(versions: "*" | readonly string[], version: string): boolean {
  if (versions === "*") return true;
  return versions.some((listed) => {
    const [, operator, bound] = /^(<=?)\s*(.*)$/.exec(listed) ?? [];
    if (!operator) return listed === version;
    const order = compareSemver(version, bound!);
    return order < 0 || (operator === "<=" && order === 0);
  });
}

/** Keeps a replayed old document from undoing a newer one. */
export function isNotOlder(next: { updatedAt: string }, current: { updatedAt: string } | null): boolean {
  if (!current) return true;
  const [nextTime, heldTime] = [Date.parse(next.updatedAt), Date.parse(current.updatedAt)];
  return !Number.isNaN(nextTime) && (Number.isNaN(heldTime) || nextTime >= heldTime);
}
