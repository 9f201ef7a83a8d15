import { sha256Hex } from "../../src/core/signedDocument";
import type { SyncedPluginRecord } from "../../src/services/plugins/account/syncPlan";
import { type WebAnswer, type WebCall, WebService } from "../fixtures/webService";
import { type Files, signedDocument, signedPackage, withManifest } from "./packages";

/** The maker's plug-in service: catalogue, kill switch, statistics, and one account with its plug-ins. */
export class Registry extends WebService {
  /** Overrides that delay or change a response. */
  readonly answers = new Map<string, () => Promise<number> | number>();
  readonly account = new Map<string, SyncedPluginRecord>();
  private readonly packages = new Map<string, Buffer>();
  private readonly documents = new Map<string, unknown>();
  private readonly entries: object[] = [];
  private writes = 0;

  constructor() {
    super((call) => this.serve(call));
    this.killSwitch([]);
    this.publishCatalogue();
  }

  private async serve(call: WebCall): Promise<WebAnswer> {
    const { path } = call;
    const { pathname, searchParams } = new URL(path, this.url);
    if (pathname === "/v1/auth/start") {
      // The user counts as already signed in.
      const state = searchParams.get("state");
      const location = `${searchParams.get("redirect_uri")}?code=1&state=${state}`;
      return { status: 302, headers: { location } };
    }
    const status = (await this.answers.get(path)?.()) ?? 200;
    if (status !== 200) return { status, headers: { location: "/elsewhere" } };
    return { body: this.packages.get(path) ?? this.contentOf(call) };
  }

  /** Offers a package; `changes` are false details for the catalogue to list. */
  async offer(
    manifest: Parameters<typeof withManifest>[0] = {},
    changes: object = {},
    files: Files = {},
  ): Promise<void> {
    const bytes = await signedPackage(withManifest(manifest, files));
    const { id, name, version, permissions, allowedDomains } = JSON.parse(
      withManifest(manifest)["plugin.json"] as string,
    );
    const download = `packages/${id}-${version}.nuveloplugin`;
    this.packages.set(`/${download}`, bytes);
    const at = this.entries.findIndex((entry) => (entry as { id: string }).id === id);
    const terms = { permissions, allowedDomains };
    const entry = { id, name, version, ...terms, download, sha256: sha256Hex(bytes), ...changes };
    this.entries.splice(at < 0 ? this.entries.length : at, 1, entry);
    this.publishCatalogue();
  }

  publishCatalogue(updatedAt = new Date().toISOString()): void {
    this.documents.set("/v1/index.json", signedDocument({ v: 1, updatedAt, plugins: this.entries }));
  }

  killSwitch(entries: object[], updatedAt = new Date().toISOString()): void {
    this.documents.set("/v1/killswitch.json", signedDocument({ v: 1, updatedAt, entries }));
  }

  /** Serves a document unchanged. */
  publish(path: string, document: unknown): void {
    this.documents.set(path, document);
  }

  requests(path: string): WebCall[] {
    return this.calls.filter((call) => call.path.startsWith(path));
  }

  private contentOf({ method, path, body }: WebCall): unknown {
    if (path === "/v1/auth/token") {
      const account = { ulid: "01", name: "Me", email: "me@example.com" };
      return {
        access_token: "access",
        refresh_token: `refresh${this.calls.length}`,
        expires_in: 900,
        account,
      };
    }
    const id = /^\/v1\/account\/plugins\/(.+)$/.exec(path)?.[1];
    if (!id)
      return path === "/v1/account/plugins"
        ? { plugins: [...this.account.values()] }
        : (this.documents.get(path) ?? {});
    if (method === "DELETE") this.account.delete(id);
    if (method !== "PUT") return {};
    this.writes += 1;
    const updatedAt = new Date(Date.UTC(2026, 0, 1) + this.writes).toISOString();
    const record: SyncedPluginRecord = { ...body, id, updatedAt };
    this.account.set(id, record);
    return record;
  }
}
