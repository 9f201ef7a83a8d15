import type { FeatureBoardResult, FeatureRequestInput } from "../../common/records/reports";

/** The board refused the request, or (status 0) can't be reached. */
export class FeatureRequestError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

async function unwrap<T>(request: Promise<FeatureBoardResult<T>>): Promise<T> {
  const response = await request.catch(() => ({ ok: false, status: 0, code: "ipc", message: "" }) as const);
  if (response.ok) return response.value;
  throw new FeatureRequestError(response.status, response.code, response.message);
}

/** The maker's board of feature requests, which only the core can reach. */
export const featureRequests = {
  findSimilar: (title: string) => unwrap(mail.feedback.similar(title)),
  submit: (input: FeatureRequestInput) => unwrap(mail.feedback.submit(input)),
  vote: (id: string) => unwrap(mail.feedback.vote(id)),
  unvote: (id: string) => unwrap(mail.feedback.unvote(id)),
};
