/**
 * An error with a code that the program can check. Logs and callers rely on the exact message. The code and
 * its detail reach the window as fields of the error.
 */
export class CodedError extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly detail?: string,
  ) {
    super(message);
  }
}

/** An error that is only a code, and perhaps a detail. The window has the text for it. */
export class Refusal extends CodedError {
  constructor(code: string, detail?: string) {
    super(code, detail === undefined ? code : `${code}:${detail}`, detail);
  }
}

/** An error's code, on either side of the bridge; null for an error without one. */
export function codeAndDetailOf(error: unknown): { code: string; detail?: string } | null {
  const { code, detail } = (error ?? {}) as { code?: unknown; detail?: unknown };
  if (typeof code !== "string") return null;
  return typeof detail === "string" ? { code, detail } : { code };
}
