import { isRpcMessage, type RpcMessage } from "../../../common/plugins/messages";
import { MOST_AT_ONCE, weightOf } from "./weight";

/**
 * The thread that reads what one plug-in's page says. A message is unpacked by whoever reads it, which takes seconds
 * for a large one: here that holds up nobody but the plug-in itself.
 */

/** What the window gets to see of it. */
export interface WeighedMessage {
  weight: number;
  /** Without its content when it's too heavy to be passed on; null when it's none at all. */
  message: RpcMessage | null;
}

addEventListener("message", ({ ports: [port] }) => {
  port!.onmessage = ({ data }) => postMessage(weigh(data));
});

function weigh(data: unknown): WeighedMessage {
  const weight = weightOf(data);
  if (!isRpcMessage(data)) return { weight, message: null };
  if (weight <= MOST_AT_ONCE) return { weight, message: data };
  const { nuvelo, type, id, method } = data as RpcMessage & { id?: string; method?: string };
  const envelope = { nuvelo, type, id, method } as RpcMessage;
  return { weight, message: weightOf(envelope) <= MOST_AT_ONCE ? envelope : null };
}
