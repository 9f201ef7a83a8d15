import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { z } from "zod";
import { withoutTrailingSlashes } from "../../common/hosts";
import type { UpdateStatus } from "../../common/records/updates";
import { compareVersions, isNewerVersion, isPreRelease } from "../../common/versions";
import { isSecureUrl } from "../../core/domains";
import { readJson } from "../../core/readResponse";
import { verifyDocument } from "../../core/signedDocument";

/** A version that the maker has signed. */
export interface UpdateOffer {
  version: string;
  /** Relative to the feed's address. */
  path: string;
  size: number;
  sha512: string;
  /** The notes of an important update; null for any other. */
  important: UpdateStatus["important"];
}

const RESPONSE_TIMEOUT_MS = 30_000;
const VERSION_TIMEOUT_MS = 10_000;
/** The timeout for a server that stalls in the middle of a package. */
const STALL_TIMEOUT_MS = 60_000;
const PACKAGE_MAX = 2 ** 30;
const NOTE_MAX = 160;

const isVersion = (text: string) => compareVersions(text, "0.0.0") !== null;

function cleanNote(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const text = value.replace(/[\u0000-\u001f\u007f]+/g, " ").replace(/\s+/g, " ");
  return text.trim().slice(0, NOTE_MAX) || null;
}

const OFFER = z
  .object({
    version: z.string().refine(isVersion),
    path: z.string().min(1),
    size: z.int().positive().max(PACKAGE_MAX),
    sha512: z.base64().length(88),
    important: z.unknown(),
    importantNote: z.unknown(),
    importantNoteTh: z.unknown(),
  })
  .partial({ important: true, importantNote: true, importantNoteTh: true })
  .transform(({ important, importantNote, importantNoteTh, ...offer }): UpdateOffer => {
    const isImportant = important === true || important === "true";
    const notes = { note: cleanNote(importantNote), noteTh: cleanNote(importantNoteTh) };
    return { ...offer, important: isImportant ? notes : null };
  });

const PUBLISHED = z.object({ version: z.string(), beta: z.string().optional().catch(undefined) });

/** The feed of new versions. Without the maker's signature no offer is trusted and no package is fetched. */
export class UpdateFeed {
  private readonly base: string;

  constructor(
    readonly url: string,
    private readonly publicKey: string,
    /** Where packages are kept. */
    private readonly folder: string,
  ) {
    this.base = `${withoutTrailingSlashes(url)}/`;
    // Throws if the address isn't secure.
    this.resolve("latest.json");
  }

  /**
   * Early updates come on top of the regular ones, so both documents are read. If one can't be fetched, an update in
   * the other is still offered. If that has none, the check fails, because the missing document might have one.
   */
  async fetchNewestOffer(channel: UpdateStatus["channel"], current: string): Promise<UpdateOffer> {
    const channels = channel === "beta" ? (["stable", "beta"] as const) : (["stable"] as const);
    const responses = await Promise.allSettled(channels.map((name) => this.fetchOffer(name)));
    const offers = responses
      .flatMap((response) => (response.status === "fulfilled" && response.value ? [response.value] : []))
      .sort((a, b) => compareVersions(b.version, a.version)!);
    const updates = offers.filter(({ version }) => isNewerVersion(version, current));
    // An early version also includes the important fix of a regular one.
    if (updates[0])
      return { ...updates[0], important: updates.find((one) => one.important)?.important ?? null };
    const failure = responses.find((response) => response.status === "rejected");
    if (failure) throw failure.reason;
    return offers[0]!;
  }

  /** Null when there is no early version at present. */
  private async fetchOffer(channel: UpdateStatus["channel"]): Promise<UpdateOffer | null> {
    const document = channel === "beta" ? "beta.json" : "latest.json";
    const response = await this.get(document, AbortSignal.timeout(RESPONSE_TIMEOUT_MS));
    if (response.status === 404 && channel === "beta") return null;
    const verdict = verifyDocument(await readDocument(response), this.publicKey);
    if (!verdict.ok) throw new Error(`The update feed's signature does not hold (${verdict.reason})`);
    const offer = OFFER.safeParse(verdict.body);
    if (!offer.success) throw new Error("The update feed offers something else than a version");
    // The signature is valid for either channel, so the server could offer early versions to all users.
    if (channel === "stable" && isPreRelease(offer.data.version)) {
      throw new Error("The update feed offers an early version in the place of the regular one");
    }
    return offer.data;
  }

  /** The versions that the maker reports, unsigned: only used to decide whether to check the feed. */
  async fetchPublishedVersions(): Promise<{ version: string; beta?: string | undefined }> {
    const headers = { accept: "application/json" };
    return PUBLISHED.parse(
      await readDocument(await this.get("version", AbortSignal.timeout(VERSION_TIMEOUT_MS), headers)),
    );
  }

  /** Returns the package's path once it is downloaded and verified against the signed offer. */
  async download(
    offer: UpdateOffer,
    onProgress: (percent: number) => void,
    signal: AbortSignal,
  ): Promise<string> {
    const path = join(this.folder, `${offer.version}.tar.gz`);
    if (await matchesOffer(path, offer)) return path;
    await rm(this.folder, { recursive: true, force: true });
    await mkdir(this.folder, { recursive: true });
    const partialPath = `${path}.part`;
    try {
      await this.fetchPackage(offer, partialPath, onProgress, signal);
      if (!(await matchesOffer(partialPath, offer)))
        throw new Error("The downloaded update is not the one that was published");
      await rename(partialPath, path);
      return path;
    } finally {
      await rm(partialPath, { force: true });
    }
  }

  private async fetchPackage(
    { path, size }: UpdateOffer,
    target: string,
    onProgress: (percent: number) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const stallController = new AbortController();
    const startStallTimer = () =>
      setTimeout(() => stallController.abort(new Error("The update feed went quiet")), STALL_TIMEOUT_MS);
    let timer = startStallTimer();
    const file = await open(target, "w", 0o600);
    try {
      const response = await this.get(path, AbortSignal.any([stallController.signal, signal]));
      if (!response.ok || !response.body) throw new Error(`The update feed answered ${response.status}`);
      let received = 0;
      for await (const chunk of response.body) {
        clearTimeout(timer);
        timer = startStallTimer();
        received += chunk.length;
        if (received > size) throw new Error("The update is larger than the one that was published");
        await file.write(chunk);
        onProgress(Math.round((received / size) * 100));
      }
    } finally {
      clearTimeout(timer);
      await file.close();
    }
  }

  private get(path: string, signal: AbortSignal, headers: Record<string, string> = {}): Promise<Response> {
    // A redirection could lead away from the encrypted connection.
    return fetch(this.resolve(path), { signal, headers, redirect: "error", credentials: "omit" });
  }

  private resolve(path: string): URL {
    const url = new URL(path, this.base);
    if (isSecureUrl(url)) return url;
    throw new Error("Updates come over https only");
  }
}

async function matchesOffer(path: string, { size, sha512 }: UpdateOffer): Promise<boolean> {
  const found = await stat(path).catch(() => null);
  if (found?.size !== size) return false;
  const hash = createHash("sha512");
  await pipeline(createReadStream(path), hash);
  return hash.digest("base64") === sha512;
}

async function readDocument(response: Response): Promise<unknown> {
  if (!response.ok) throw new Error(`The update feed answered ${response.status}`);
  return readJson(response);
}
