import type { Desktop, MainWindow } from "../desktop/desktop";

const LONG_OUT_OF_SIGHT_MS = 10_000;

export interface MainWindowOptions {
  background: string;
  /** False at a start in the background. */
  show: boolean;
  onReturn: () => void;
}

/** The one window of the program. It stays hidden until its page has been drawn. */
export function createMainWindow(
  desktop: Desktop,
  { background, show, onReturn }: MainWindowOptions,
): MainWindow {
  const window = desktop.createWindow({
    title: "Nuvelo Mail",
    width: 1320,
    height: 840,
    minWidth: 920,
    minHeight: 600,
    background,
  });
  if (show) {
    const stop = window.on("ready", () => {
      stop();
      window.show();
    });
  }

  let leftAt = 0;
  const left = () => {
    leftAt = Date.now();
  };
  const returned = () => {
    if (leftAt > 0 && Date.now() - leftAt >= LONG_OUT_OF_SIGHT_MS) onReturn();
    leftAt = 0;
  };
  window.on("hide", left);
  window.on("minimize", left);
  window.on("show", returned);
  window.on("restore", returned);
  return window;
}
