import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { codeAndDetailOf } from "../../common/codedError";
import { renameWithRetry, writeFileDurable } from "../files/durable";
import { parse } from "../store/rows";

/** The operating system's protection of short texts for the current user. */
export interface Encryptor {
  available(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws for bytes it cannot decrypt; with the code "keyring-closed" for those that it may decrypt later. */
  decrypt(bytes: Uint8Array): string;
}

/** An unreadable secret is not a missing one: move it aside before you write another in its place. */
type SecretRead =
  | { state: "ok"; value: string }
  | { state: "missing" }
  /** `isKeyringLocked`: only until the user unlocks the system's keyring. */
  | { state: "unreadable"; isKeyringLocked?: boolean };

/** Marks secrets written before protection was mandatory. */
const PLAIN_PREFIX = Buffer.from("plain:");

const secretFileBase = (ref: string) => ref.replace(/[^A-Za-z0-9._-]/g, "_");

/** Stores each secret in its own protected file. */
export class FileSecretStore {
  constructor(
    private readonly folder: string,
    private readonly encryptor: Encryptor,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  path(ref: string): string {
    return join(this.folder, `${secretFileBase(ref)}.bin`);
  }

  read(ref: string): SecretRead {
    const path = this.path(ref);
    if (!existsSync(path)) return { state: "missing" };
    try {
      const bytes = readFileSync(path);
      if (bytes.length === 0) return { state: "unreadable" };
      const isPlain = bytes.subarray(0, PLAIN_PREFIX.length).equals(PLAIN_PREFIX);
      const value = isPlain
        ? bytes.subarray(PLAIN_PREFIX.length).toString("utf8")
        : this.encryptor.decrypt(bytes);
      return { state: "ok", value };
    } catch (error) {
      const isKeyringLocked = codeAndDetailOf(error)?.code === "keyring-closed";
      return { state: "unreadable", ...(isKeyringLocked && { isKeyringLocked }) };
    }
  }

  get(ref: string): string | null {
    const secret = this.read(ref);
    return secret.state === "ok" ? secret.value : null;
  }

  set(ref: string, value: string): void {
    if (!this.encryptor.available()) {
      throw new Error("The operating system's protection for passwords and keys is not available.");
    }
    writeFileDurable(this.path(ref), this.encryptor.encrypt(value));
  }

  /** Like `set`, but reads the secret back, and throws if it differs. */
  setVerified(ref: string, value: string): void {
    this.set(ref, value);
    const written = this.read(ref);
    if (written.state !== "ok" || written.value !== value) {
      throw new Error(`SecretStore: "${ref}" did not read back intact after writing (${written.state})`);
    }
  }

  delete(ref: string): void {
    rmSync(this.path(ref), { force: true });
  }

  /** Moves a secret aside; its bytes stay. */
  quarantine(ref: string, tag: string): string | null {
    const path = this.path(ref);
    if (!existsSync(path)) return null;
    const aside = `${path}.${tag}.bak`;
    renameWithRetry(path, aside);
    return aside;
  }

  /** Secrets under a prefix, readable or not. Throws when the folder cannot be listed: that is not "none". */
  count(prefix: string): number {
    const start = secretFileBase(prefix);
    return readdirSync(this.folder).filter((name) => name.startsWith(start) && name.endsWith(".bin")).length;
  }

  getJson<T>(ref: string): T | null {
    return parse<T | null>(this.get(ref), null);
  }

  setJson(ref: string, value: unknown): void {
    this.set(ref, JSON.stringify(value ?? null));
  }
}

export type SecretStore = Pick<FileSecretStore, keyof FileSecretStore>;
