import { setTimeout as pause } from "node:timers/promises";
import { cosine, unpackVector } from "../src/core/ai/vectors";
import { createSharedPrefixIdGenerator } from "../src/core/ids";
import { aiFeature } from "../src/services/ai/ai";
import { embeddingText } from "../src/services/ai/inboxIndex/mailBodies";
import type { LocalAiManager } from "../src/services/ai/local/localAiManager";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { TestEngine } from "../test/fixtures/engine";
import { eventually } from "../test/fixtures/eventually";
import { measureLocalModels } from "./lib/localModels";
import { MADE_UP_ACCOUNTS, MADE_UP_FOLDERS, madeUpMail, word } from "./lib/madeUpMail";
import { madeUpVectors } from "./lib/madeUpVectors";
import { percentile } from "./lib/percentile";
import { watched } from "./lib/watched";

const BATCH = 200;
const QUESTIONS = 30;
const DIMENSIONS = 768;
const MODEL = "made-up";

interface Options {
  messages?: number;
  /** How many of the messages the program indexes itself, with its pauses between batches. */
  built?: number;
}

/** Measures how long finding the sources for a question takes, and whether that blocks the window. */
export async function run({ messages = 50_000, built = 3000 }: Options = {}) {
  const program = new TestEngine({ checkpointThread: CHECKPOINT_THREAD });
  const vectorOf = madeUpVectors(DIMENSIONS);
  const local = { embedder: () => embed, canChat: () => false, stop: () => {} } as unknown as LocalAiManager;
  const ai = aiFeature(program.context, () => local);
  program.context.services.push(...ai.services);
  const requests = ai.requests.ai;
  const { store } = program;
  async function embed(texts: string[]) {
    const usage = { inputTokens: 0, outputTokens: 0 };
    return { vectors: texts.map(vectorOf), model: MODEL, dims: DIMENSIONS, usage };
  }

  try {
    for (const account of MADE_UP_ACCOUNTS) store.upsertAccount(account);
    store.upsertFolders(MADE_UP_FOLDERS);
    const settings = store.getSettings().ai;
    store.setSettings({ ai: { ...settings, mode: "local", index: { enabled: true, accounts: {} } } });

    fill(program, 0, built);
    const building = await watched(async () => {
      await requests.indexStart();
      await eventually(async () => !(await requests.indexStatus()).running, 10 * 60_000);
    });
    const { done } = await requests.indexStatus();

    fill(program, built, messages, vectorOf);
    await pause(2000);
    await requests.ask(questionAt(-1));
    const before = process.memoryUsage().rss;
    const times: number[] = [];
    const answers: string[][] = [];
    const asking = await watched(async () => {
      for (let n = 0; n < QUESTIONS; n++) {
        const startedAt = performance.now();
        const { sources } = await requests.ask(questionAt(n));
        times.push(performance.now() - startedAt);
        answers.push(sources.map(({ id }) => id));
      }
    });
    const after = process.memoryUsage().rss;
    const exact = exactAnswers(program, vectorOf);
    const same = answers.filter((ids, n) => ids.join() === exact.answers[n]?.join()).length;
    return {
      figures: {
        "question to sources, median ms": Math.round(percentile(times, 0.5)),
        "question to sources, worst ms": Math.round(percentile(times, 1)),
        "longest stall while asking, ms": asking.stall,
        "memory before, MB": Math.round(before / 1e6),
        "memory after, MB": Math.round(after / 1e6),
        "same ten as the exact search, of 100": Math.round((same / QUESTIONS) * 100),
        "messages indexed a second": Math.round(done / building.seconds),
        "longest stall while indexing, ms": building.stall,
        ...(await measureLocalModels()),
      },
      beside: { "exact search without pauses, ms": exact.ms, messages },
    };
  } finally {
    await program.close();
  }
}

const questionAt = (n: number) => `Where is the ${word(1000 + n)} of the ${word(3000 + n)}?`;

/** Stores messages and, given `vectorOf`, their vectors, as the program would. */
function fill({ store }: TestEngine, from: number, to: number, vectorOf?: (text: string) => number[]): void {
  for (let start = from; start < to; start += BATCH) {
    const nextId = createSharedPrefixIdGenerator();
    const mails = Array.from({ length: Math.min(BATCH, to - start) }, (_, n) => {
      const mail = madeUpMail(start + n);
      return { ...mail, envelope: { ...mail.envelope, id: nextId() } };
    });
    store.transaction(() => {
      store.upsertMessages(mails.map(({ envelope }) => envelope));
      for (const { envelope, text } of mails) {
        const auth = { spf: "none", dkim: "none", dmarc: "none" } as const;
        store.setBody({ messageId: envelope.id, text, html: null, headers: {}, auth });
      }
      if (!vectorOf) return;
      store.embeddings.add(
        mails.map(({ envelope, text }) => ({
          messageId: envelope.id,
          accountId: envelope.accountId,
          model: MODEL,
          vector: vectorOf(embeddingText(envelope, text)),
        })),
      );
    });
  }
}

/** The ten best matches for each question, found by exhaustive search instead of the index. */
function exactAnswers({ store }: TestEngine, vectorOf: (text: string) => number[]) {
  const read = () =>
    store
      .stmt(
        `SELECT e.message_id, e.vector FROM embeddings e JOIN messages m ON m.id = e.message_id
         JOIN folders f ON f.id = m.folder_id WHERE f.role <> 'trash'`,
      )
      .all()
      .map((row) => ({ id: row.message_id as string, vector: unpackVector(row.vector as Uint8Array) }));
  const startedAt = performance.now();
  const vectors = read();
  const best = (n: number) => {
    const query = vectorOf(questionAt(n));
    return vectors
      .map(({ id, vector }) => ({ id, score: cosine(query, vector) }))
      .sort((a, b) => b.score - a.score)
      .slice(0, 10)
      .map(({ id }) => id);
  };
  const first = best(0);
  const ms = Math.round(performance.now() - startedAt);
  return { ms, answers: [first, ...Array.from({ length: QUESTIONS - 1 }, (_, n) => best(n + 1))] };
}
