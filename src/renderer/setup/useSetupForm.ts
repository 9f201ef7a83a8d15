import { useEffect, useRef, useState } from "react";
import { classifyAccountError, errorDetail } from "../../common/accountErrors";
import type { AccountErrorCode } from "../../common/records/sync";
import { EMPTY_FORM, SERVER_ERRORS, type SetupError, type SetupForm, type SetupPhase } from "./setupForm";

/** The wizard's form state, and which of its steps may still change it. */
export function useSetupForm() {
  const [form, setForm] = useState(EMPTY_FORM);
  /** The form including changes that haven't been rendered yet. */
  const latest = useRef(form);
  /** Only the newest step may change the form when it finishes. */
  const ticket = useRef(0);
  useEffect(() => () => void ticket.current++, []);

  const change = (part: Partial<SetupForm>) => {
    latest.current = { ...latest.current, ...part };
    setForm(latest.current);
  };
  /** Returns a function that checks whether this step is still the newest. */
  const begin = (phase: SetupPhase | null) => {
    const own = ++ticket.current;
    change({ phase });
    return () => own === ticket.current;
  };
  const isBlocking = () => latest.current.phase !== null && latest.current.phase !== "detecting";

  const fail = (code: AccountErrorCode, detail: string | null = null, stage: SetupError["stage"] = null) =>
    change({
      phase: null,
      error: { code, detail, stage },
      ...(SERVER_ERRORS.includes(code) && { serversOpen: true }),
    });
  const failWith = (error: unknown) => fail(classifyAccountError(error), errorDetail(error));

  return { form, latest, change, begin, isBlocking, fail, failWith };
}
export type SetupFormTools = ReturnType<typeof useSetupForm>;
