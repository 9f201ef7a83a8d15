import { readFileSync } from "node:fs";
import type { Emitter } from "../../common/emitter";
import type { DesktopEvents } from "../desktop";
import { type DBus, variantValue } from "./dbus";

const LOGIN = {
  destination: "org.freedesktop.login1",
  path: "/org/freedesktop/login1",
  interface: "org.freedesktop.login1.Manager",
};
const LOGIN_SESSION = "org.freedesktop.login1.Session";
const SCREEN_SAVERS = [
  ["/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"],
  ["/ScreenSaver", "org.freedesktop.ScreenSaver"],
  ["/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"],
  ["/org/cinnamon/ScreenSaver", "org.cinnamon.ScreenSaver"],
  ["/org/xfce/ScreenSaver", "org.xfce.ScreenSaver"],
] as const;

/** Reports sleep, screen lock and the end of the user's session. */
export function watchSession(system: DBus, session: DBus, signals: Emitter<DesktopEvents>): void {
  const ignoreMissing = (work: Promise<unknown>) => void work.catch(() => {});
  let wasLocked = false;
  // Several services report the same lock.
  const setLocked = (isLocked: boolean) => {
    if (isLocked === wasLocked) return;
    wasLocked = isLocked;
    signals.emit(isLocked ? "lock" : "unlock");
  };

  ignoreMissing(
    system.onSignal(LOGIN.path, LOGIN.interface, "PrepareForSleep", ([begins]) =>
      signals.emit(begins ? "suspend" : "resume"),
    ),
  );
  ignoreMissing(
    system.onSignal(LOGIN.path, LOGIN.interface, "PrepareForShutdown", ([begins]) => {
      if (begins) signals.emit("sessionEnd");
    }),
  );
  ignoreMissing(watchLoginSession(system, setLocked));
  for (const [path, iface] of SCREEN_SAVERS) {
    ignoreMissing(session.onSignal(path, iface, "ActiveChanged", ([active]) => setLocked(Boolean(active))));
  }
}

async function watchLoginSession(system: DBus, setLocked: (locked: boolean) => void): Promise<void> {
  const message = { ...LOGIN, member: "GetSessionByPID", signature: "u", body: [process.pid] };
  const path = (await system.call(message))[0] as string;
  await system.onSignal(path, LOGIN_SESSION, "Lock", () => setLocked(true));
  await system.onSignal(path, LOGIN_SESSION, "Unlock", () => setLocked(false));
  await system.onSignal(path, "org.freedesktop.DBus.Properties", "PropertiesChanged", ([, changed]) => {
    const hint = (changed as [string, unknown][]).find(([name]) => name === "LockedHint");
    if (hint) setLocked(Boolean(variantValue(hint[1])));
  });
}

/** Whether the machine has a default route, by IPv4 or IPv6. */
export function isOnline(): boolean {
  return hasDefaultRoute("/proc/net/route", 1) || hasDefaultRoute("/proc/net/ipv6_route", 0);
}

function hasDefaultRoute(file: string, column: number): boolean {
  try {
    return readFileSync(file, "utf8")
      .split("\n")
      .map((line) => line.split(/\s+/))
      .some((fields) => /^0+$/.test(fields[column] ?? "") && !fields.includes("lo"));
  } catch {
    return false;
  }
}
