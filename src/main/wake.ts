import type { Desktop } from "../desktop/desktop";

const WAKE_INTERVAL_MIN_MS = 3000;
const ONLINE_POLL_MS = 10_000;

/**
 * Makes the services check their servers at once when the computer resumes, the screen is unlocked or the network comes
 * back. The returned `wake` runs the same check; call it when the window reappears after a while.
 */
export function watchWake(
  desktop: Desktop,
  callbacks: readonly (() => void)[],
): { wake(): void; stop(): void } {
  let lastWake = 0;
  let wasOnline = desktop.isOnline();

  const wake = () => {
    if (Date.now() - lastWake < WAKE_INTERVAL_MIN_MS) return;
    lastWake = Date.now();
    for (const callback of callbacks) callback();
  };
  const stops = [desktop.on("resume", wake), desktop.on("unlock", wake)];
  const poll = setInterval(() => {
    const isOnline = desktop.isOnline();
    if (isOnline && !wasOnline) wake();
    wasOnline = isOnline;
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
