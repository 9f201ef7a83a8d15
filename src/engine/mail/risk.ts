import type { EngineContext } from "../context";
import type { Feature } from "../feature";

export function riskFeature({ store }: EngineContext) {
  return {
    requests: {
      risk: {
        /** The addresses that the user has written to, answered or keeps in an address book. */
        async known() {
          await store.risk.warmUp();
          return store.risk.knownSenders();
        },
      },
    },
  } satisfies Feature;
}
