import { mkdirSync, statfsSync } from "node:fs";
import { join } from "node:path";
import { errorText } from "../common/errors";
import { MailDb } from "../core/mailDb";
import { FileSecretStore } from "../core/secrets/secretStore";
import { DbStartupError, prepareMailDb } from "../core/store/startupCheck";
import { dbStartupStrings } from "../core/store/startupTexts";
import type { Desktop } from "../desktop/desktop";
import type { Environment } from "./env";
import { adoptLegacyFolders } from "./legacyData";
import { applyServiceUrls } from "./serviceUrls";
import { StartFailure } from "./startFailure";

/** The space that opening the database may need. */
const FREE_SPACE_MIN_BYTES = 256 * 1024;

export interface OpenedStore {
  store: MailDb;
  secrets: FileSecretStore;
  key: string;
  /** An unreadable database without any account was replaced by a new one. The user should be told. */
  isDatabaseReset: boolean;
}

/** Opens the mail database. If that fails, nothing has been changed. */
export function openStore(
  env: Environment,
  { stringProtector: protector, locale }: Desktop,
  /** The path of the built `checkpointThread.ts`. */
  checkpointThread: string,
): OpenedStore {
  const path = join(env.userData, "data", "mail.sqlite");
  mkdirSync(join(env.userData, "data"), { recursive: true });
  const secrets = new FileSecretStore(join(env.userData, "secrets"), protector);
  try {
    const { db, key, recovered } = prepareMailDb({
      path,
      secrets,
      open: (withKey) => new MailDb(path, { key: withKey, checkpointThread }),
    });
    if (recovered) {
      console.error(
        "[main] the mail database could not be opened on a fresh install; moved aside and started empty:",
        recovered.movedTo.join(", "),
      );
    }
    adoptLegacyFolders(env, db);
    applyServiceUrls(db, secrets, env.serviceUrls);
    return { store: db, secrets, key, isDatabaseReset: recovered !== null };
  } catch (error) {
    throw toStartFailure(error, env.userData, locale);
  }
}

function toStartFailure(error: unknown, dataFolder: string, locale: string): StartFailure {
  const texts = dbStartupStrings(locale);
  const kind = error instanceof DbStartupError ? error.kind : "other";
  const message = errorText(error);
  console.error("[main] cannot open the mail database:", kind, message);
  return new StartFailure(texts.errorTitle, body());

  function body(): string {
    // The key is in the desktop's keyring, which is locked or doesn't answer.
    if (kind === "key-closed") return texts.keyClosed;
    if (kind !== "other") return texts.errorBody(kind, dataFolder);
    return isDiskFull(dataFolder) ? texts.diskFull : `${message}\n\n${texts.otherHint}`;
  }
}

/** The database itself often only says "disk I/O error". */
function isDiskFull(folder: string): boolean {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize < FREE_SPACE_MIN_BYTES;
}
