import { z } from "zod";
import { withoutTrailingSlashes } from "../../common/hosts";
import type {
  FeatureBoardResult,
  FeatureRequestInput,
  FeatureRequestItem,
  FeatureRequestOutcome,
} from "../../common/records/reports";
import { ensureStoredId } from "../../core/ids";
import type { MailDb } from "../../core/mailDb";
import { readJson } from "../../core/readResponse";

const RESPONSE_TIMEOUT_MS = 15_000;
const TITLE_MIN = 3;
const TITLE_MAX = 400;
const VOTER_ID = /^[\w-]{16,128}$/;

interface Reply {
  status: number;
  body: Record<string, unknown>;
}

/** A refusal by the board, with its reason. */
class BoardRefusal extends Error {
  readonly status: number;
  readonly code: string;

  constructor({ status, body }: Reply) {
    super(messageOf(body) ?? `Request failed (${status})`);
    this.status = status;
    this.code = typeof body.error === "string" ? body.error : "error";
  }
}

// The board's responses are untrusted: only well-formed data reaches the window.
const VOTES = z.object({ votes: z.number(), voted: z.boolean().catch(false) });
const ITEM = VOTES.extend({
  id: z.union([z.string(), z.number()]).transform(String),
  title: z.string().transform((title) => title.slice(0, TITLE_MAX)),
});
const ITEMS_MAX = 10;
const MESSAGE_MAX = 500;

const messageOf = ({ message }: Reply["body"]) =>
  typeof message === "string" ? message.slice(0, MESSAGE_MAX) : null;

const readItem = (value: unknown): FeatureRequestItem | null => ITEM.safeParse(value).data ?? null;

/** The maker's public board of feature requests. It knows this installation by a random id, and nothing else. */
export class FeatureBoard {
  private readonly root: string;

  constructor(
    address: string,
    private readonly store: Pick<MailDb, "getKv" | "setKv">,
  ) {
    this.root = `${withoutTrailingSlashes(address)}/v1/feature-requests`;
  }

  /** Finds existing requests with a similar title. */
  similar(title: string): Promise<FeatureBoardResult<FeatureRequestItem[]>> {
    return toFeatureBoardResult(async () => {
      if (title.trim().length < TITLE_MIN) return [];
      const query = encodeURIComponent(title.slice(0, TITLE_MAX).replace(/\p{Surrogate}/gu, "\ufffd"));
      const { items } = (await this.requestOk("GET", `/similar?q=${query}`)).body;
      const known = Array.isArray(items) ? items.map(readItem).filter((item) => item !== null) : [];
      return known.slice(0, ITEMS_MAX);
    });
  }

  submit({
    title,
    details,
    email,
    website,
  }: FeatureRequestInput): Promise<FeatureBoardResult<FeatureRequestOutcome>> {
    return toFeatureBoardResult(async () => {
      const trimmed = email?.trim();
      // `website` is a honeypot: people never see this field, so only bots fill it in.
      const input = { title, details, website, source: "desktop", ...(trimmed && { email: trimmed }) };
      const reply = await this.request("POST", "", input);
      const { status, body } = reply;
      const message = (otherwise: string) => messageOf(body) ?? otherwise;
      if (status === 201) return { kind: "created", request: readItem(body.request) };
      if (status === 202) {
        return { kind: "held", message: message("Thanks! Your request will appear after a quick review.") };
      }
      const existing = readItem(body.existing);
      if (status !== 409 || !existing) throw new BoardRefusal(reply);
      return { kind: "duplicate", existing, message: message("Already requested.") };
    });
  }

  vote = (id: string) => this.changeVote("POST", id);
  unvote = (id: string) => this.changeVote("DELETE", id);

  private changeVote(
    method: string,
    id: string,
  ): Promise<FeatureBoardResult<{ votes: number; voted: boolean }>> {
    return toFeatureBoardResult(async () =>
      VOTES.parse((await this.requestOk(method, `/${encodeURIComponent(id)}/vote`, {})).body),
    );
  }

  private async requestOk(method: string, path: string, body?: object): Promise<Reply> {
    const reply = await this.request(method, path, body);
    if (reply.status !== 200) throw new BoardRefusal(reply);
    return reply;
  }

  private async request(method: string, path: string, input?: object): Promise<Reply> {
    const voterId = ensureStoredId(this.store, "feedback.voterId", VOTER_ID, 16);
    const response = await fetch(this.root + path, {
      method,
      headers: { "x-voter-id": voterId, ...(input && { "content-type": "application/json" }) },
      ...(input && { body: JSON.stringify({ ...input, voterId }) }),
      credentials: "omit",
      signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
    });
    const body = await readJson(response);
    return { status: response.status, body: (typeof body === "object" && body ? body : {}) as Reply["body"] };
  }
}

/** Failures are returned as results, since the window tells them apart by their status. */
async function toFeatureBoardResult<T>(work: () => Promise<T>): Promise<FeatureBoardResult<T>> {
  try {
    return { ok: true, value: await work() };
  } catch (error) {
    if (!(error instanceof BoardRefusal)) return { ok: false, status: 0, code: "network", message: "" };
    const { status, code, message } = error;
    return { ok: false, status, code, message };
  }
}
