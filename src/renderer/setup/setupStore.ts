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
export const useSetup = create<SetupForm>(() => EMPTY_FORM);

let currentStep = new AbortController();

/** Starts a step that takes time. The signal aborts when the step may no longer change the form. */
export function startStep(phase: SetupPhase): AbortSignal {
  cancelStep();
  useSetup.setState({ phase });
  return currentStep.signal;
}

/** Ignores the result of the step that is running, if there is one. */
export function cancelStep(): void {
  currentStep.abort();
  currentStep = new AbortController();
  useSetup.setState({ phase: null });
}

export function resetSetup(): void {
  cancelStep();
  useSetup.setState(EMPTY_FORM);
}

export function setError(
  code: AccountErrorCode,
  detail: string | null = null,
  stage: SetupError["stage"] = null,
): void {
  useSetup.setState({
    phase: null,
    error: { code, detail, stage },
    ...(SERVER_ERRORS.includes(code) && { serversOpen: true }),
  });
}

export const setEmail = (email: string) => useSetup.setState({ email, ...clearedError(EMAIL_ERRORS) });

export const setName = (name: string) => useSetup.setState({ name });

export const setPassword = (password: string) =>
  useSetup.setState({ password, ...clearedError(PASSWORD_ERRORS) });

const clearedError = (codes: string[]) =>
  codes.includes(useSetup.getState().error?.code ?? "") ? { error: null } : {};

export function setServers(part: Partial<Servers>): void {
  // A look-up that is still running would replace what the user enters.
  if (useSetup.getState().phase === "detecting") cancelStep();
  useSetup.setState(({ servers }) => ({
    servers: { ...servers, ...part },
    serversEdited: true,
    serversGuessed: false,
  }));
}

export const toggleServerFields = () =>
  useSetup.setState(({ serversOpen }) => ({ serversOpen: !serversOpen }));
