import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { Entry } from "@napi-rs/keyring";
import { Refusal } from "../../common/codedError";
import { errorText } from "../../common/errors";
import type { StringProtector } from "../desktop";
import { findInWallet } from "./wallet";

const MARK = "NVP";
const RETRY_MS = 10_000;
const KEY_BYTES = 32;
const USER = "master-key";

interface KeyStore {
  /** The character that identifies this key store in encrypted texts. */
  id: string;
  /** The master key, made on first use. Throws while the store doesn't respond. */
  loadKey(create: boolean): Buffer;
}

/**
 * Encrypts texts with a master key stored in the session's secret service or, if there is none, in a file that only
 * the user can read. Each encrypted text names its key store, and only that store's key can decrypt it.
 */
export class MasterKeyProtector implements StringProtector {
  private readonly keyStores: KeyStore[];
  private readonly keys = new Map<KeyStore, Buffer>();
  private readonly service: KeyStore;
  /** The service's failure on the last request. */
  private failure: { error: Error; at: number } | null = null;

  constructor(options: { name: string; keyFile: string }) {
    this.service = secretServiceStore(options.name);
    this.keyStores = [this.service, keyFileStore(options.keyFile)];
  }

  available(): boolean {
    return this.openKeyStore() !== null;
  }

  encrypt(text: string): Uint8Array {
    const keyStore = this.openKeyStore();
    if (!keyStore) throw new Error("This system offers no protection for passwords and keys");
    const head = Buffer.from(MARK + keyStore.id);
    const iv = randomBytes(12);
    const cipher = createCipheriv("aes-256-gcm", this.keys.get(keyStore)!, iv).setAAD(head);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([head, iv, cipher.getAuthTag(), sealed]);
  }

  decrypt(bytes: Uint8Array): string {
    const all = Buffer.from(bytes);
    const head = all.subarray(0, 4);
    const keyStore = this.keyStores.find(({ id }) => head.toString("latin1") === MARK + id);
    if (!keyStore) throw new Error("not a protected text of this program");
    const decipher = createDecipheriv("aes-256-gcm", this.getKey(keyStore, false), all.subarray(4, 16));
    decipher.setAAD(head).setAuthTag(all.subarray(16, 32));
    return Buffer.concat([decipher.update(all.subarray(32)), decipher.final()]).toString("utf8");
  }

  /** The first key store that responds. */
  private openKeyStore(): KeyStore | null {
    for (const keyStore of this.keyStores) {
      try {
        this.getKey(keyStore, true);
        return keyStore;
      } catch {}
    }
    return null;
  }

  private getKey(keyStore: KeyStore, create: boolean): Buffer {
    const known = this.keys.get(keyStore);
    if (known) return known;
    const { failure } = this;
    if (keyStore === this.service && failure && Date.now() - failure.at < RETRY_MS) throw failure.error;
    try {
      const key = keyStore.loadKey(create);
      this.keys.set(keyStore, key);
      return key;
    } catch (error) {
      // Only remember the service's failures, since it can block the program. Retrying a file is cheap.
      if (keyStore === this.service) {
        if (!this.failure) {
          console.warn("[desktop] no secret service answers; a key file protects passwords instead");
        }
        this.failure = { error: error as Error, at: Date.now() };
      }
      throw error;
    }
  }
}

function secretServiceStore(name: string): KeyStore {
  return {
    id: "s",
    loadKey(create) {
      const readWallet = create ? null : findInWallet(name, USER);
      const entry = callKeyring(() => new Entry(name, USER, { linux: { store: "secret-service" } }));
      const kept = callKeyring(() => entry.getSecret() ?? readWallet?.());
      // KDE's wallet can keep an empty entry when it fails to store a key.
      if (kept?.length) return Buffer.from(kept);
      if (!create) throw new Error("the secret service no longer has the key");
      const key = randomBytes(KEY_BYTES);
      entry.setSecret(key);
      return key;
    },
  };
}

/** Reports a failure as "keyring-closed": a service that is stopped or locked still has its secrets. */
function callKeyring<T>(call: () => T): T {
  try {
    return call();
  } catch (error) {
    throw new Refusal("keyring-closed", errorText(error));
  }
}

function keyFileStore(path: string): KeyStore {
  return {
    id: "f",
    loadKey(create) {
      const kept = existsSync(path) ? readFileSync(path) : null;
      if (kept?.length === KEY_BYTES) return kept;
      if (!create) throw new Error(`the key file is ${kept ? "damaged" : "missing"}`);
      // The damaged key decrypts nothing, and without a new one the program could never start again.
      if (kept) renameSync(path, `${path}.${Date.now()}.damaged`);
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      // Written in one step, since half a key would be useless. An existing key is never replaced.
      const temporaryPath = `${path}.${process.pid}.tmp`;
      writeFileSync(temporaryPath, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
      try {
        linkSync(temporaryPath, path);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      } finally {
        rmSync(temporaryPath);
      }
      return readFileSync(path);
    },
  };
}
