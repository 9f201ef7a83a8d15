import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { applyAddressOverrides } from "../core/environment";
import { finishMigration, logMigration } from "../core/files/formerFolders";
import {
  LEGACY_APP_FOLDER,
  legacyRootMoves,
  remapLegacyPath,
  repairLegacyPaths,
} from "../core/files/formerPaths";
import { FileSecretStore } from "../core/secrets/secretStore";
import { isPlaintextSqlite } from "../core/store/encryption";
import { MailDb } from "../core/store/mailDb";
import { DbStartupError, prepareMailDb } from "../core/store/startupCheck";
import { dbStartupStrings } from "../core/store/startupTexts";
import type { Desktop } from "../desktop/desktop";
import type { Environment } from "./env";
import { StartFailure } from "./startFailure";

export interface OpenStore {
  store: MailDb;
  secrets: FileSecretStore;
  key: string;
  /** Where a stored path of the former product leads now. */
  remapPath: (path: string) => string;
  /** An unreadable database without any account was set aside for a new one; the person should know. */
  startedOver: boolean;
}

/** Opens the mail database. When it can't, nothing was changed. */
export function openStore(env: Environment, { secrets: protector, locale }: Desktop): OpenStore {
  const path = join(env.userData, "data", "mail.sqlite");
  mkdirSync(join(env.userData, "data"), { recursive: true });
  const secrets = new FileSecretStore(join(env.userData, "secrets"), protector);
  try {
    const { db, key, recovered } = prepareMailDb({
      path,
      secrets,
      open: (withKey) => new MailDb(path, { key: withKey }),
      isPlaintext: isPlaintextSqlite,
    });
    if (recovered) {
      console.error(
        "[main] the mail database could not be opened on a fresh install; moved aside and started empty:",
        recovered.movedTo.join(", "),
      );
    }
    const remapPath = adoptFormerFolders(env, db);
    applyAddressOverrides(db, secrets, process.env);
    return { store: db, secrets, key, remapPath, startedOver: recovered !== null };
  } catch (error) {
    throw explained(error, path, locale);
  }
}

function explained(error: unknown, path: string, locale: string): StartFailure {
  const texts = dbStartupStrings(locale);
  const kind = error instanceof DbStartupError ? error.kind : "other";
  const message = error instanceof Error ? error.message : String(error);
  console.error("[main] cannot open the mail database:", kind, message);
  const body = kind === "other" ? `${message}\n\n${texts.otherHint}` : texts.errorBody(kind, path);
  return new StartFailure(texts.errorTitle, body);
}

function adoptFormerFolders(env: Environment, db: MailDb): (path: string) => string {
  const outcome = finishMigration(env.userData);
  if (outcome === "cleaned") logMigration("moved mail database opened; old RU47 Dure folder removed");
  if (outcome === "retry") {
    logMigration("moved mail database opened; old RU47 Dure folder still there, removed on a later start");
  }
  const moves = legacyRootMoves({
    oldUserData: env.legacyRoot ?? join(env.userData, "..", LEGACY_APP_FOLDER),
    userData: env.userData,
    localAppData: env.localAppData ?? undefined,
  });
  if (!env.skipPathRepair) {
    try {
      const { attachments, drafts, plugins } = repairLegacyPaths(db, moves);
      if (attachments + drafts + plugins > 0) {
        logMigration(
          `stored paths moved to the Nuvelo Mail folder: ${attachments} attachments, ${drafts} drafts, ${plugins} plugins`,
        );
      }
    } catch (error) {
      console.error(
        "[main] rewriting stored RU47 Dure paths failed:",
        error instanceof Error ? error.message : error,
      );
    }
  }
  return (stored) => remapLegacyPath(stored, moves);
}
