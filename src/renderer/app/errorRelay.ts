import { isLockedError } from "../store/explainError";

function report(error: unknown, message: string): void {
  const stack = error instanceof Error ? error.stack : undefined;
  mail.security.rendererError({ message, ...(stack && { stack }) }).catch(() => {});
}

/** Hands every error that nothing in the page has caught to the core. */
export function relayErrors(): void {
  window.addEventListener("error", ({ error, message }) => report(error, message));
  window.addEventListener("unhandledrejection", ({ reason }) => {
    // The app lock refuses requests as a matter of course.
    if (!isLockedError(reason)) report(reason, reason instanceof Error ? reason.message : String(reason));
  });
}
