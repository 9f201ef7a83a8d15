import type { Desktop } from "../desktop/desktop";

const QUIET_MS = 3000;
const ONLINE_POLL_MS = 10_000;

/**
 * Makes the services check their servers at once when the computer resumes, the screen is unlocked or the network comes
 * back. The returned `wake` runs the same check; call it when the window reappears after a while.
 */
export function watchWake(
  desktop: Desktop,
  services: readonly (() => void)[],
): { wake(): void; stop(): void } {
  let lastWake = 0;
  let online = desktop.isOnline();

  const wake = () => {
    if (Date.now() - lastWake < QUIET_MS) return;
    lastWake = Date.now();
    for (const service of services) service();
  };
  const stops = [desktop.on("resume", wake), desktop.on("unlock", wake)];
  const poll = setInterval(() => {
    const now = desktop.isOnline();
    if (now && !online) wake();
    online = now;
  }, ONLINE_POLL_MS);
  poll.unref();

  return {
    wake,
    stop: () => {
      clearInterval(poll);
      for (const stop of stops) stop();
    },
  };
}
