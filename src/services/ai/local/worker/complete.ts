import type { ChatHistoryItem, LlamaChatSession, Token } from "node-llama-cpp";
import { type CompletionJob, type CompletionResult, TOO_LONG } from "../engineProtocol";
import type { LoadedChat } from "./models";

const ANSWER_TOKENS = 1024;
/** With less room than this, an answer isn't worth starting. */
const ANSWER_TOKENS_MIN = 256;
const TEMPERATURE = 0.3;
/** Room that the library keeps for itself at the end of the context. */
const SPARE_TOKENS = 4;

/** Generates one answer with a loaded chat model, in the chat format that the model's file specifies. */
export async function complete(
  { sequence, model }: LoadedChat,
  { system, question, maxTokens = ANSWER_TOKENS }: CompletionJob,
  signal: AbortSignal,
): Promise<CompletionResult> {
  const { LlamaChatSession } = await import("node-llama-cpp");
  await sequence.clearHistory();
  const session = new LlamaChatSession({ contextSequence: sequence });
  try {
    // Replaces the library's default history, which starts with an instruction to be helpful.
    session.setChatHistory(system ? [{ type: "system", text: system }] : []);

    // The library would cut an overlong prompt at the start, losing the part that marks mail as data.
    const prompt = promptTokens(session, question);
    const room = sequence.contextSize - prompt.length - SPARE_TOKENS;
    if (room < Math.min(maxTokens, ANSWER_TOKENS_MIN)) throw new Error(TOO_LONG);
    await prefill(session, prompt, signal);
    const { responseText, stopReason } = await session.promptWithMeta(question, {
      maxTokens: Math.min(maxTokens, room),
      temperature: TEMPERATURE,
      signal,
    });
    const count = (text: string) => model.tokenize(text).length;
    return {
      text: responseText,
      inputTokens: count(`${system ?? ""}\n${question}`),
      outputTokens: count(responseText),
      isCutOff: stopReason === "maxTokens",
    };
  } finally {
    session.dispose();
  }
}

/**
 * Reading a long prompt takes most of a job's time, and the library can't be aborted while it does. This reads all but
 * the last batch in steps; the library then continues from there.
 */
async function prefill({ sequence, context }: LlamaChatSession, prompt: Token[], signal: AbortSignal) {
  const { batchSize } = context;
  for (let end = batchSize; end < prompt.length; end += batchSize) {
    signal.throwIfAborted();
    await sequence.evaluateWithoutGeneratingNewTokens(prompt.slice(end - batchSize, end));
  }
}

/** Includes everything that the model's chat format adds around the texts. */
function promptTokens(session: LlamaChatSession, question: string): Token[] {
  const chatHistory: ChatHistoryItem[] = [
    ...session.getChatHistory(),
    { type: "user", text: question },
    { type: "model", response: [] },
  ];
  const { contextText } = session.chatWrapper.generateContextState({ chatHistory });
  return contextText.tokenize(session.model.tokenizer);
}
