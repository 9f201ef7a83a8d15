import { spawn } from "node:child_process";
import { expect, onTestFinished, test, vi } from "vitest";
import { endProcess, startDisplay } from "../../../test/display";
import { Display } from "./display";
import { findWindow } from "./findWindow";

test("a window is found that the window manager was just taking over", async () => {
  const screen = await startDisplay();
  const display = await Display.open(screen.display);
  const browser = spawn("sleep", ["infinity"], { detached: true, stdio: "ignore" });
  onTestFinished(async () => {
    display.close();
    await endProcess(browser);
    await screen.stop();
  });
  const { x, root, atoms } = display;
  const [frame, window] = [x.AllocID(), x.AllocID()];
  x.CreateWindow(frame, root, 0, 0, 100, 100);
  x.CreateWindow(window, frame, 0, 0, 100, 100);
  x.ChangeProperty(0, window, atoms._NET_WM_PID, atoms.CARDINAL, 32, [browser.pid!]);
  x.MapWindow(window);
  const onFound = vi.fn();
  findWindow(display, () => browser.pid, onFound);
  const listWindow = () => {
    x.ChangeProperty(0, root, atoms._NET_CLIENT_LIST, atoms.WINDOW, 32, [window]);
    return onFound.mock.lastCall;
  };
  // The screen's own window manager is only starting, and may still clear the list.
  await expect.poll(listWindow).toEqual([window]);
});
