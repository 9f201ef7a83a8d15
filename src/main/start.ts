import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { errorText } from "../common/errors";
import type { Desktop } from "../desktop/desktop";
import { openDesktop } from "../desktop/open";
import { SOLID_WINDOW_BG } from "./appearance";
import { applyLegacyEnv, type Environment, readEnvironment } from "./env";
import { moveFormerData } from "./formerData";
import { RotatingLog } from "./log/rotatingLog";
import type { Program } from "./program";
import { explainFailure } from "./startFailure";
import { createMainWindow, isDrawn } from "./window";

/** The folder of the program itself, with `dist` and `resources` in it. */
const APP_FOLDER = join(import.meta.dirname, "..", "..");

async function start(): Promise<void> {
  applyLegacyEnv(process.env);
  const development = existsSync(join(APP_FOLDER, "src"));
  const env = readEnvironment(process.env, process.argv.slice(2), development);
  const log = openLog(env);

  const desktop = await openDesktop({
    name: "Nuvelo Mail",
    id: "nuvelo-mail",
    userData: env.userData,
    page: join(APP_FOLDER, "dist", "page"),
    icon: join(APP_FOLDER, "resources", "icon.png"),
    dictionaries: join(APP_FOLDER, "resources", "dictionaries"),
    automated: env.hiddenWindow,
    debuggingPort: env.debuggingPort ?? undefined,
    browser: env.browser ?? undefined,
  });

  try {
    await run(env, desktop, log);
  } catch (error) {
    await explainFailure(desktop, error);
    process.exit(1);
  }
}

async function run(env: Environment, desktop: Desktop, log: RotatingLog): Promise<void> {
  let program: Program | null = null;
  const first = await desktop.claimInstance(() => program?.showMainWindow());
  if (!first) {
    console.error("[main] another instance holds the single-instance lock; quitting");
    await desktop.close();
    return;
  }
  moveFormerData(env, desktop.locale);
  // The window takes its time to appear: it starts before the larger part of the program is even read.
  const window = createMainWindow(desktop, {
    background: SOLID_WINDOW_BG[desktop.theme.systemDark ? "dark" : "light"],
    show: !env.background,
  });
  const drawn = isDrawn(window);
  const { Program } = await import("./program");
  program = new Program({ env, desktop, log, window, appFolder: APP_FOLDER });
  program.start();
  if (await drawn) program.windowIsDrawn();
  else if (!program.quitting) throw new Error("The browser that draws the window ended at once.");
}

function openLog(env: Environment): RotatingLog {
  const context = { homeDir: homedir() };
  const log = new RotatingLog(join(env.userData, "logs"), { context: () => context });
  log.captureConsole();
  process.on("uncaughtException", (error) => console.error("[main] uncaughtException", error));
  process.on("unhandledRejection", (error) => console.error("[main] unhandledRejection", error));
  return log;
}

start().catch((error) => {
  // What keeps the program from starting is told in one line, the rest is in the log.
  console.error(errorText(error));
  process.exit(1);
});
