// Starts the newest version on this computer, and rolls back an update that never shows its window.
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { writeDesktopEntry } from "../src/desktop/linux/desktopEntry.mjs";
import {
  dataHome,
  deleteDiscardedPrograms,
  failedUpdateFile,
  newerProgram,
  rememberCheckout,
  rememberedCheckout,
  rollBackUpdate,
} from "../src/desktop/linux/installedProgram.mjs";
import { CORE_FLAGS, nodeOf } from "../src/desktop/linux/ownNode.mjs";
import { isBuilt } from "./lib/build.mjs";
import { ensureBrowser, exitWithError, root } from "./lib/install.mjs";
import { ensurePackages } from "./lib/packages.mjs";
import { runNode } from "./lib/runtime.mjs";

const ID = "nuvelo-mail";
const args = process.argv.slice(2);

if (!process.env.DISPLAY)
  exitWithError("Nuvelo Mail opens a window: start it from a desktop session (DISPLAY is not set).");
ensureBrowser("The window of Nuvelo Mail needs");
// The login entry runs this script on this folder's Node, even if the folder only hands over to an update.
if (!existsSync(nodeOf(root))) await ensurePackages();
rememberCheckout(ID, root);
// A start with arguments may be a trial with another data folder.
if (args.length === 0 && rememberedCheckout() === root) addToMenu();

const update = newerProgram(ID, root);
let outcome = await start(update);
if (update && hasFailed(outcome) && rollBackUpdate(ID)) {
  console.error("The update does not start; the version before it is back.");
  const restarted = start(newerProgram(ID, root));
  // Meanwhile, because this takes long.
  await deleteDiscardedPrograms(ID).catch((error) =>
    console.error("The update can't be deleted:", error.message),
  );
  outcome = await restarted;
  // The previous version doesn't start either, so the update isn't to blame and may be tried again.
  if (hasFailed(outcome)) rmSync(failedUpdateFile(ID), { force: true });
}
process.exit(outcome.code);

/** In the desktop's menu, the user finds the program again after quitting it. */
function addToMenu() {
  const file = join(dataHome(), "applications", `${ID}.desktop`);
  const command = [nodeOf(root), join(root, "scripts", "start.mjs")];
  const icon = join(root, "resources", "icon.png");
  try {
    writeDesktopEntry(file, "Nuvelo Mail", command, [`Icon=${icon}`, "Categories=Network;Email;"]);
  } catch (error) {
    console.error("The menu entry can't be written:", error.message);
  }
}

function hasFailed({ code, wasStopped }) {
  return code !== 0 && !wasStopped;
}

async function start(update) {
  if (update) return runNode(update, [join(update, "scripts", "start.mjs"), ...args]);
  await ensurePackages();
  if (!isBuilt()) {
    const build = await runNode(root, [join(root, "scripts", "build.mjs")]);
    if (build.code !== 0 || build.wasStopped) return build;
  }
  return runNode(root, [...CORE_FLAGS, join(root, "dist", "core", "start.mjs"), ...args]);
}
