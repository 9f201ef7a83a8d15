import type { EngineContext } from "../context";
import type { Feature } from "../feature";

export function riskFeature({ store }: EngineContext) {
  return {
    requests: {
      risk: {
        async known() {
          await store.risk.warmUp();
          return store.risk.knownSenders();
        },
      },
    },
  } satisfies Feature;
}
