import type { Emit } from "../../../bridge/contract";
import {
  isRpcMessage,
  RPC_ERRORS,
  RPC_PROTOCOL,
  type RpcError,
  type RpcHookResult,
} from "../../../common/plugins/messages";
import { LOCKED_ERROR } from "./failures";

const ERROR_MAX = 500;

interface PendingHook {
  id: string;
  timer: NodeJS.Timeout;
  settle(answer: RpcHookResult): void;
}

/** Calls into the background frames of plug-ins. Each call gets one answer within its time limit. */
export class Hooks {
  private readonly pending = new Map<string, PendingHook>();
  private callCount = 0;

  constructor(
    private readonly emit: Emit,
    private readonly isLocked: () => boolean,
  ) {}

  /** Never rejects: a failure is returned as an answer. */
  ask(pluginId: string, hook: string, payload: unknown, timeoutMs: number): Promise<RpcHookResult> {
    this.callCount += 1;
    const id = `h${Date.now().toString(36)}${this.callCount.toString(36)}`;
    // While the program is locked, no answer could come through.
    if (this.isLocked()) return Promise.resolve(failure(id, LOCKED_ERROR));
    const key = keyOf(pluginId, id);
    return new Promise((resolve) => {
      const settle = (answer: RpcHookResult) => {
        clearTimeout(timer);
        this.pending.delete(key);
        resolve(answer);
      };
      const message = `${hook} timed out after ${timeoutMs} ms`;
      const timeout = failure(id, { code: RPC_ERRORS.TIMEOUT, message });
      const timer = setTimeout(() => settle(timeout), timeoutMs);
      this.pending.set(key, { id, timer, settle });
      const question = { nuvelo: RPC_PROTOCOL, type: "hook", id, hook, payload } as const;
      this.emit("plugins:hook", { pluginId, message: question });
    });
  }

  /** Ignores answers that are malformed, late or meant for another plug-in's call. */
  receiveAnswer(pluginId: string, answer: unknown): void {
    if (!isRpcMessage(answer) || answer.type !== "hookResult") return;
    const checked = answer.error ? failure(answer.id, checkedError(answer.error)) : answer;
    this.pending.get(keyOf(pluginId, answer.id))?.settle(checked);
  }

  /** The program is being locked: pending calls fail immediately. */
  failPending(): void {
    for (const { id, settle } of [...this.pending.values()]) settle(failure(id, LOCKED_ERROR));
  }

  /** Pending calls will no longer be answered. */
  stop(): void {
    for (const { timer } of this.pending.values()) clearTimeout(timer);
    this.pending.clear();
  }
}

/** A plug-in can send anything as its error, and the text ends up in toasts, the settings and the log. */
function checkedError({ code, message }: Partial<Record<keyof RpcError, unknown>>): RpcError {
  return {
    code: typeof code === "number" ? code : RPC_ERRORS.INTERNAL,
    message: typeof message === "string" ? message.slice(0, ERROR_MAX) : "unknown error",
  };
}

const keyOf = (pluginId: string, hookId: string) => `${pluginId}:${hookId}`;

const failure = (id: string, error: RpcError): RpcHookResult => ({
  nuvelo: RPC_PROTOCOL,
  type: "hookResult",
  id,
  error,
});
