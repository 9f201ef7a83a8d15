import { join } from "node:path";
import { BRAND } from "../common/brand";
import { errorText } from "../common/errors";
import {
  finishMigration,
  logMigration,
  migrateLocalFolder,
  migrateUserData,
} from "../core/files/legacyFolders";
import { APP_FOLDER, LEGACY_APP_FOLDER, legacyRootMoves, repairLegacyPaths } from "../core/files/legacyPaths";
import type { MailDb } from "../core/mailDb";
import type { Environment } from "./env";
import { StartFailure, startLanguage } from "./startFailure";

const BUSY = {
  en: "Please quit RU47 Dure first (including its icon next to the clock), then open Nuvelo Mail again. Your mail and settings move across by themselves.",
  th: "ปิด RU47 Dure ก่อน (รวมถึงไอคอนข้างนาฬิกา) แล้วเปิด Nuvelo Mail อีกครั้ง อีเมลและการตั้งค่าของคุณจะย้ายมาเอง",
};

/** Takes over the data of the former product, which must not be running. */
export function moveLegacyData(env: Environment): void {
  if (env.development || env.isUserDataGiven) return;
  let outcome: string;
  try {
    outcome = migrateUserData(env.legacyUserData, env.userData);
    const moved =
      env.localAppData !== null &&
      migrateLocalFolder(join(env.localAppData, LEGACY_APP_FOLDER), join(env.localAppData, APP_FOLDER));
    if (outcome !== "fresh" && outcome !== "already") {
      const local = moved ? "local AI folder moved" : "local AI folder not moved (none, or already there)";
      logMigration(`data folder: ${outcome}; ${local}`);
    }
  } catch (error) {
    const message = errorText(error);
    logMigration(`data folder: move failed (${message}); nothing was deleted, the next start finishes it`);
    console.error("[main] moving the RU47 Dure data failed:", message);
    outcome = "busy";
  }
  if (outcome !== "busy") return;
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  throw new StartFailure(BRAND, BUSY[startLanguage(locale)]);
}

/** Call after the moved database has opened. */
export function adoptLegacyFolders(env: Environment, db: MailDb): void {
  const outcome = finishMigration(env.userData);
  if (outcome === "cleaned") logMigration("moved mail database opened; old RU47 Dure folder removed");
  if (outcome === "retry") {
    logMigration("moved mail database opened; old RU47 Dure folder still there, removed on a later start");
  }
  const moves = legacyRootMoves({
    oldUserData: env.legacyUserData,
    userData: env.userData,
    localAppData: env.localAppData ?? undefined,
  });
  if (env.skipLegacyPathRepair) return;
  try {
    const { attachments, drafts, plugins } = repairLegacyPaths(db, moves);
    if (attachments + drafts + plugins > 0) {
      logMigration(
        `stored paths moved to the Nuvelo Mail folder: ${attachments} attachments, ${drafts} drafts, ${plugins} plugins`,
      );
    }
  } catch (error) {
    console.error("[main] rewriting stored RU47 Dure paths failed:", error);
  }
}
