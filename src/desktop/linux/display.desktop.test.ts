import { execFileSync, spawn } from "node:child_process";
import { expect, onTestFinished, test } from "vitest";
import { endProcess, startDisplay } from "../../../test/display";
import { Display } from "./display";
import { NativeWindow } from "./nativeWindow";

test("without the screen-saver extension, the idle time counts from the last input in our window", async () => {
  const screen = await startDisplay("800x600", "-extension", "MIT-SCREEN-SAVER");
  const env = { ...process.env, DISPLAY: screen.display };
  const display = await Display.open(screen.display);
  await display.watchIdle();
  const window = spawn("zenity", ["--info"], { env, stdio: "ignore", detached: true });
  onTestFinished(async () => {
    display.close();
    await endProcess(window);
    await screen.stop();
  });
  const minimum = { width: 100, height: 100 };
  const host = { display, icon: [], automated: false };
  const frame = new NativeWindow(host, { pid: () => window.pid, minimum });
  frame.show();
  await expect.poll(() => display.idleSeconds).toBeGreaterThanOrEqual(2);
  const idleAfterKey = () => {
    execFileSync("xdotool", ["key", "a"], { env });
    return display.idleSeconds;
  };
  await expect.poll(idleAfterKey).toBe(0);
});
