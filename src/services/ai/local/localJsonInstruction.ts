import type { AiRequest } from "../provider";

/** Local models can't be forced to follow a format, only asked to. */
export const withLocalJsonInstruction = (request: AiRequest): AiRequest =>
  request.json
    ? {
        ...request,
        system: `${request.system ?? ""}\n\nAnswer with only the JSON object, no prose and no code fences.`,
      }
    : request;
