import { isRpcMessage, type RpcMessage, type RpcRequest } from "../../../common/plugins/messages";
import { estimateSize, MESSAGE_SIZE_MAX } from "./messageSize";

/**
 * The thread that reads the messages of one plug-in's page. A message is deserialised by the thread that
 * reads it, which takes seconds for a large one. Here that delays only the plug-in itself.
 */

/** A message as the window receives it. */
export interface MeasuredMessage {
  /** The message's estimated size, as `estimateSize` counts it. */
  size: number;
  /** Only the envelope if the content can't be passed on; null if it isn't a valid message. */
  message: RpcMessage | null;
}

addEventListener("message", ({ ports: [port] }) => {
  port!.onmessage = ({ data }) => read(data);
});

function read(data: unknown): void {
  const size = estimateSize(data);
  const pass = (measured: MeasuredMessage) => postMessage(measured);
  if (!isRpcMessage(data)) pass({ size, message: null });
  else if (size > MESSAGE_SIZE_MAX) pass({ size, message: envelopeOf(data) });
  else {
    try {
      pass({ size, message: toPlainData(data) as RpcMessage });
    } catch {
      // Nested too deeply to be posted.
      pass({ size: MESSAGE_SIZE_MAX + 1, message: envelopeOf(data) });
    }
  }
}

/**
 * Reduces a value to the plain data that the core will receive. Maps, ports and empty slots would cost the window
 * more than their estimated size suggests.
 */
function toPlainData(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value ?? null;
  if (value instanceof Blob || value instanceof Date) return value;
  if (Array.isArray(value)) return Array.from(value, toPlainData);
  const fields = Object.entries(value).filter(([, item]) => item !== undefined);
  return Object.fromEntries(fields.map(([name, item]) => [name, toPlainData(item)]));
}

/** Just enough of a message to reject it. */
function envelopeOf(message: RpcMessage): RpcMessage | null {
  // `nuvelo` is the version of the plug-in protocol.
  const { nuvelo, type, id } = message as RpcRequest;
  return typeof id === "string" && id.length <= MESSAGE_SIZE_MAX
    ? ({ nuvelo, type, id } as RpcMessage)
    : null;
}
