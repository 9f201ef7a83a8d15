import type { SomeHandlers } from "../bridge/contract";
import type { EngineService } from "./context";

/**
 * A subject (feature area) of the program: the window requests that it handles, and its long-lived services. Each
 * is created by a function `nameSubject(context, others…)` and registered with one line in `main/subjects.ts`.
 */
export interface Subject {
  requests?: SomeHandlers;
  services?: readonly EngineService[];
}

type RequestsOf<S> = S extends { requests: infer R } ? R : never;
type All<U> = (U extends unknown ? (each: U) => void : never) extends (all: infer I) => void ? I : never;

/** The requests and services of all subjects, in their order. A group's methods may come from several subjects. */
export function joinSubjects<S extends Subject[]>(...subjects: S) {
  const requests: Record<string, Record<string, unknown>> = {};
  for (const [group, methods] of subjects.flatMap((subject) => Object.entries(subject.requests ?? {}))) {
    requests[group] = { ...requests[group], ...methods };
  }
  return {
    requests: requests as All<RequestsOf<S[number]>>,
    services: subjects.flatMap((subject) => subject.services ?? []),
  };
}
