import { isLockedError } from "../store/explainError";

function report(error: unknown, message: string): void {
  const stack = error instanceof Error ? error.stack : undefined;
  mail.security.rendererError({ message, ...(stack && { stack }) }).catch(() => {});
}

/** Reports the page's uncaught errors to the core. */
export function relayErrors(): void {
  window.addEventListener("error", ({ error, message }) => report(error, message));
  window.addEventListener("unhandledrejection", ({ reason }) => {
    // Requests refused by the app lock are expected.
    if (!isLockedError(reason)) report(reason, reason instanceof Error ? reason.message : String(reason));
  });
}
