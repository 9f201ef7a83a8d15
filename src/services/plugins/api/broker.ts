import {
  type BrokerResult,
  isRpcMessage,
  RPC_ERRORS,
  RPC_PROTOCOL,
  type RpcError,
} from "../../../common/plugins/messages";
import { expandGrants } from "../../../common/plugins/permissions";
import { isActivePlugin } from "../../../common/records/plugins";
import { type Caller, type HostMethods, RpcFailure, WindowWork } from "./method";

/**
 * Every call of every plug-in goes through here. A plug-in without a permission never learns whether its parameters
 * were right.
 */
export class Broker {
  /** Has no prototype, so that a call can only find declared methods. */
  private readonly methods: HostMethods;

  constructor(...groups: HostMethods[]) {
    this.methods = Object.assign(Object.create(null), ...groups);
  }

  /** Never rejects: every outcome is returned as an answer. */
  async answer(request: unknown, caller: Caller): Promise<BrokerResult> {
    const id = requestIdOf(request);
    try {
      const value = await this.call(request, caller);
      if (value instanceof WindowWork) {
        return { response: { ...response(id), result: null }, rendererOp: value.operation };
      }
      return { response: { ...response(id), result: value ?? null } };
    } catch (error) {
      return errorAnswer(id, toRpcError(error));
    }
  }

  private call(request: unknown, caller: Caller): unknown {
    if (!isRpcMessage(request) || request.type !== "request") {
      throw new RpcFailure(RPC_ERRORS.INVALID_REQUEST, "Invalid request envelope");
    }
    if (!isActivePlugin(caller.plugin)) {
      throw new RpcFailure(RPC_ERRORS.PLUGIN_DISABLED, "Plugin is disabled");
    }
    const method = this.methods[request.method];
    if (!method) throw new RpcFailure(RPC_ERRORS.METHOD_NOT_FOUND, `Unknown method ${request.method}`);
    const { permission, occasion } = method;
    if (permission && !expandGrants(caller.plugin.granted).includes(permission)) {
      const message = `Permission "${permission}" is not granted`;
      throw new RpcFailure(RPC_ERRORS.PERMISSION_DENIED, message, { permission });
    }
    if (occasion === "afterClick" && !caller.hasRecentClick) {
      const message = "only within 5 seconds after the user clicks in the plugin or runs its command";
      throw new RpcFailure(RPC_ERRORS.NOT_AVAILABLE, message);
    }
    return method.call(request.params, caller);
  }
}

export const errorAnswer = (id: string, error: RpcError): BrokerResult => ({
  response: { ...response(id), error },
});

export function requestIdOf(request: unknown): string {
  const id = (request as { id?: unknown } | null | undefined)?.id;
  return typeof id === "string" ? id : "";
}

const response = (id: string) => ({ nuvelo: RPC_PROTOCOL, type: "response", id }) as const;

/** Internal errors go to the log and are not revealed to plug-ins. */
function toRpcError(error: unknown): RpcError {
  if (error instanceof RpcFailure) {
    const { code, message, data } = error;
    return { code, message, ...(data !== undefined && { data }) };
  }
  console.error("[plugins]", error);
  return { code: RPC_ERRORS.INTERNAL, message: "Internal error" };
}
