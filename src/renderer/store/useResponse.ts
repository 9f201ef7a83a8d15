import { type DependencyList, useEffect, useReducer, useState } from "react";
import type { EventName } from "../../bridge/contract";
import { showResponse } from "../ui/showResponse";
import { useStore } from "./store";

/**
 * The core's response to a request, and a function that asks again:
 *
 *     const [tracked, reload] = useResponse(() => mail.tracking.list(id), [id], ["tracking:changed"]);
 *
 * It is null at first. The core is asked again when a dependency changes, after each of the events, and after an unlock,
 * since it refuses requests while the app is locked. Until it has responded, the previous response stays.
 */
export function useResponse<Value>(
  request: () => Promise<Value>,
  dependencies: DependencyList = [],
  events: readonly EventName[] = [],
  onFailure: (error: unknown) => void = useStore.getState().showFailure,
): [response: Value | null, reload: () => void] {
  const [response, setResponse] = useState<Value | null>(null);
  const [reloads, reload] = useReducer((count: number) => count + 1, 0);
  const locked = useStore((state) => state.locked);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what the request depends on
  useEffect(() => {
    if (!locked) return showResponse(request(), setResponse, onFailure);
  }, [...dependencies, reloads, locked]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a component's events never change
  useEffect(() => {
    const stops = events.map((event) => mail.on(event, reload));
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return [response, reload];
}
