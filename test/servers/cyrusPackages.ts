import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

/** Tests and torture tests run in the project's folder. Delete this cache to download the packages again. */
const DOWNLOADS = resolve(".cache", "cyrus");

/**
 * Unpacks Cyrus into a folder, with the libraries that this machine lacks. Installing it would remove Dovecot. The
 * packages are downloaded once, which needs no root.
 */
export function unpackCyrus(folder: string): void {
  if (!existsSync(DOWNLOADS)) download();
  for (const name of readdirSync(DOWNLOADS)) run("dpkg-deb", ["--extract", join(DOWNLOADS, name), folder]);
}

function download(): void {
  mkdirSync(dirname(DOWNLOADS), { recursive: true });
  const work = mkdtempSync(`${DOWNLOADS}-`);
  const [lists, packages] = [join(work, "lists"), join(work, "packages")];
  for (const folder of [join(lists, "partial"), packages]) mkdirSync(folder, { recursive: true });
  // The machine's own package lists may be missing or out of date, and only root can renew them.
  const ownLists = ["-o", `Dir::State::Lists=${lists}`, "-o", `Dir::Cache=${work}`];
  const apt = (...args: string[]) => run("apt-get", [...ownLists, ...args], packages);
  try {
    apt("update", "--error-on=any");
    const plan = apt("install", "--simulate", "--no-install-recommends", "cyrus-imapd");
    apt("download", "cyrus-common", "cyrus-imapd", ...(plan.match(/(?<=^Inst )lib\S+/gm) ?? []));
    renameSync(packages, DOWNLOADS);
  } catch (error) {
    // Another test process may have been faster.
    if (!existsSync(DOWNLOADS)) throw error;
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

const run = (command: string, args: string[], cwd?: string) =>
  execFileSync(command, args, { cwd, encoding: "utf8", stdio: "pipe" });
