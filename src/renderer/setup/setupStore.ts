import { create } from "zustand";
import type { AccountErrorCode } from "../../common/records/sync";
import {
  EMAIL_ERRORS,
  EMPTY_FORM,
  PASSWORD_ERRORS,
  SERVER_ERRORS,
  type Servers,
  type SetupError,
  type SetupForm,
  type SetupPhase,
} from "./setupForm";

/** The wizard's form, which is emptied when the wizard closes. */
export const useSetupForm = create<SetupForm>(() => EMPTY_FORM);

let currentPhase = new AbortController();

/** Starts a phase: work that takes time. The signal aborts when its result may no longer change the form. */
export function startPhase(phase: SetupPhase): AbortSignal {
  cancelPhase();
  useSetupForm.setState({ phase });
  return currentPhase.signal;
}

/** Ends the current phase, if there is one, and ignores its result. */
export function cancelPhase(): void {
  currentPhase.abort();
  currentPhase = new AbortController();
  useSetupForm.setState({ phase: null });
}

function cancelLookUp(): void {
  if (useSetupForm.getState().phase === "detecting") cancelPhase();
}

export function resetSetup(): void {
  cancelPhase();
  useSetupForm.setState(EMPTY_FORM);
}

/** `stage` is the server that failed: "imap", "smtp", or null if it was neither. */
export function setError(
  code: AccountErrorCode,
  detail: string | null = null,
  stage: SetupError["stage"] = null,
): void {
  useSetupForm.setState({
    phase: null,
    error: { code, detail, stage },
    ...(SERVER_ERRORS.includes(code) && { serversOpen: true }),
  });
}

export function setEmail(email: string): void {
  // The servers that are being looked up must never receive another address's password.
  cancelLookUp();
  useSetupForm.setState({ email, ...clearedError(EMAIL_ERRORS) });
}

export const setName = (name: string) => useSetupForm.setState({ name });

export const setPassword = (password: string) =>
  useSetupForm.setState({ password, ...clearedError(PASSWORD_ERRORS) });

const clearedError = (codes: string[]) =>
  codes.includes(useSetupForm.getState().error?.code ?? "") ? { error: null } : {};

export function setServers(part: Partial<Servers>): void {
  // A look-up that is still running would replace what the user enters.
  cancelLookUp();
  useSetupForm.setState(({ servers }) => ({
    servers: { ...servers, ...part },
    serversEdited: true,
    serversGuessed: false,
  }));
}

export const toggleServerFields = () =>
  useSetupForm.setState(({ serversOpen }) => ({ serversOpen: !serversOpen }));
