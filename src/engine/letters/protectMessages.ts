import type { Draft } from "../../common/records/drafts";
import type { EngineContext } from "../context";
import type { PreparedSend } from "./prepareSend";

/** Signs and encrypts each message of a send for its recipients. */
export async function protectMessages(
  { deps: { security, telemetry } }: EngineContext,
  draft: Draft,
  prepared: PreparedSend,
): Promise<PreparedSend> {
  const { secure } = draft;
  if (!secure || secure.mode === "none" || !(secure.sign || secure.encrypt)) return prepared;
  const protectedSend = await mapMessages(prepared, (raw, to) => security.protect(raw, draft, to));
  telemetry?.track(`${secure.mode}.${secure.encrypt ? "encrypt" : "sign"}`);
  return protectedSend;
}

/** Changes every message of a send for its recipients, and the copy for Sent for all of them. */
export async function mapMessages(
  prepared: PreparedSend,
  change: (raw: Uint8Array, to: string[]) => Promise<Uint8Array>,
): Promise<PreparedSend> {
  const parts = [];
  for (const part of prepared.parts) parts.push({ ...part, raw: await change(part.raw, part.envelope.to) });
  const everybody = prepared.parts.flatMap(({ envelope }) => envelope.to);
  const sentRaw = prepared.sentRaw && (await change(prepared.sentRaw, everybody));
  return { ...prepared, parts, sentRaw };
}
