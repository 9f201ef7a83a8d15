import type { SomeHandlers } from "../bridge/contract";
import type { EngineService } from "./context";

/**
 * A feature of the program: the window requests that it handles, and its long-lived services. Each
 * is created by a function `nameFeature(context, others…)` and registered with one line in `main/features.ts`.
 */
export interface Feature {
  requests?: SomeHandlers;
  services?: readonly EngineService[];
}

type RequestsOf<S> = S extends { requests: infer R } ? R : never;
type UnionToIntersection<U> = (U extends unknown ? (each: U) => void : never) extends (all: infer I) => void
  ? I
  : never;

/** The requests and services of all features, in their order. A group's methods may come from several features. */
export function joinFeatures<S extends Feature[]>(...features: S) {
  const requests: Record<string, Record<string, unknown>> = {};
  for (const [group, methods] of features.flatMap((feature) => Object.entries(feature.requests ?? {}))) {
    requests[group] = { ...requests[group], ...methods };
  }
  return {
    requests: requests as UnionToIntersection<RequestsOf<S[number]>>,
    services: features.flatMap((feature) => feature.services ?? []),
  };
}
