import { useCallback, useEffect, useState } from "react";
import type { AiRuntimeView } from "../../../common/records/localAi";
import { useStore } from "../../store/store";

const RELOAD_MS = 5000;

export interface ReloadableAiRuntime {
  /** Null until the core has answered. */
  runtime: AiRuntimeView | null;
  reload: () => void;
}

/**
 * Where AI runs, on this computer or at a service, and with which models. Kept up to date while the component is
 * mounted.
 */
export function useAiRuntime(): ReloadableAiRuntime {
  const [runtime, setRuntime] = useState<AiRuntimeView | null>(null);
  // If the request fails, the last known state is kept.
  const reload = useCallback(() => void mail.ai.runtime().then(setRuntime, () => {}), []);
  const choice = useStore(({ settings }) => {
    const { mode, local } = settings?.ai ?? {};
    return [mode, local?.engine, local?.model, local?.ollamaUrl].join("\n");
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a different choice changes the runtime
  useEffect(reload, [reload, choice]);
  useEffect(() => {
    const timer = setInterval(reload, RELOAD_MS);
    const stop = mail.on("ai:runtime", reload);
    return () => {
      clearInterval(timer);
      stop();
    };
  }, [reload]);
  return { runtime, reload };
}
