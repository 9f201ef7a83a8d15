import { type AiErrorCode, codedMessage } from "../../common/aiErrors";

export type AiErrorKind =
  /** The key or this installation was refused, or there is none. */
  | "auth"
  /** A spending or rate limit of the provider. */
  | "quota"
  /** The question or the answer can't be used. */
  | "invalid"
  /** The provider can't answer right now. */
  | "unavailable"
  /** No answer at all. */
  | "network"
  /** Declined for its content. */
  | "content"
  /** A limit of the maker's gateway is used up. */
  | "entitlement"
  /** Switched off: AI, the feature, or AI for this account. */
  | "disabled";

interface Details {
  /** Lets the window show its own text for the error. */
  code?: AiErrorCode;
  status?: number;
  /** How long the server asks to wait. */
  retryAfterMs?: number;
}

/** The error of every failed AI call, whatever the provider. The message is written for the user. */
export class AiError extends Error {
  override readonly name = "AiError";
  readonly code: AiErrorCode | undefined;
  readonly status: number | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(
    readonly kind: AiErrorKind,
    message: string,
    { code, status, retryAfterMs }: Details = {},
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }

  /** Another provider may well answer the same question. */
  get retryable(): boolean {
    return (
      this.kind === "network" || this.kind === "unavailable" || (this.kind === "quota" && this.status === 429)
    );
  }
}

/** Question and answer don't fit into the model's window. */
export class TooLongError extends AiError {
  constructor() {
    super("invalid", "The text is too long for this model.");
  }
}

/** A failure that the window knows by its code. */
export const codedAiError = (
  kind: AiErrorKind,
  code: AiErrorCode,
  text: string,
  details?: Omit<Details, "code">,
): AiError => new AiError(kind, codedMessage(code, text), { ...details, code });
