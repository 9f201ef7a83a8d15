import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { FeatureBoard } from "./board";

/** An address at which nothing listens. */
const NOWHERE = "http://127.0.0.1:9";

export function feedbackFeature({ store, deps }: EngineContext) {
  const board = new FeatureBoard(deps.makerServices?.featureBoardUrl ?? NOWHERE, store);
  return {
    requests: {
      feedback: {
        similar: (title) => board.similar(String(title ?? "")),
        submit: (input) => board.submit(input),
        vote: (id) => board.vote(String(id)),
        unvote: (id) => board.unvote(String(id)),
      },
    },
  } satisfies Feature;
}
