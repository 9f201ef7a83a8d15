import { isRpcMessage, type RpcMessage, type RpcRequest } from "../../../common/plugins/messages";
import { MOST_AT_ONCE, weightOf } from "./weight";

/**
 * The thread that reads what one plug-in's page says. A message is unpacked by whoever reads it, which takes seconds
 * for a large one: here that holds up nobody but the plug-in itself.
 */

/** What the window gets to see of it. */
export interface WeighedMessage {
  weight: number;
  /** Without its content when that can't be passed on; null when it's no message at all. */
  message: RpcMessage | null;
}

addEventListener("message", ({ ports: [port] }) => {
  port!.onmessage = ({ data }) => read(data);
});

function read(data: unknown): void {
  const weight = weightOf(data);
  const pass = (weighed: WeighedMessage) => postMessage(weighed);
  if (!isRpcMessage(data)) pass({ weight, message: null });
  else if (weight > MOST_AT_ONCE) pass({ weight, message: envelopeOf(data) });
  else {
    try {
      pass({ weight, message: plain(data) as RpcMessage });
    } catch {
      // Nested too deeply to cross.
      pass({ weight: MOST_AT_ONCE + 1, message: envelopeOf(data) });
    }
  }
}

/**
 * Only what the core gets of it in the end. Maps, ports or places without a value would cost the window more than their
 * weight says.
 */
function plain(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value ?? null;
  if (value instanceof Blob || value instanceof Date) return value;
  if (Array.isArray(value)) return Array.from(value, plain);
  const fields = Object.entries(value).filter(([, item]) => item !== undefined);
  return Object.fromEntries(fields.map(([name, item]) => [name, plain(item)]));
}

/** Enough to refuse it. */
function envelopeOf(message: RpcMessage): RpcMessage | null {
  const { nuvelo, type, id } = message as RpcRequest;
  return typeof id === "string" && id.length <= MOST_AT_ONCE ? ({ nuvelo, type, id } as RpcMessage) : null;
}
