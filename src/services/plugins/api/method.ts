import type { z } from "zod";
import { type FrameContext, type RendererOp, RPC_ERRORS } from "../../../common/plugins/messages";
import type { PluginPermission } from "../../../common/plugins/permissions";
import type { PluginRecord } from "../../../common/records/plugins";

/** The calling plug-in, and what the user had open. */
export interface Caller extends FrameContext {
  plugin: PluginRecord;
}

/**
 * When plug-ins may call a method. Whatever takes the keyboard, covers the window or acts in the user's name is for
 * "afterClick": up to 5 seconds after the user clicked in one of the plug-in's pages or ran one of its commands, unless
 * they have gone on elsewhere.
 */
export type Occasion = "anytime" | "afterClick";

/** Something that plug-ins may call. Its parameters reach `run` only through the schema. */
export interface HostMethod {
  /** Null for methods that every plug-in may call. */
  permission: PluginPermission | null;
  occasion: Occasion;
  call(params: unknown, caller: Caller): unknown;
}

/** The methods of one group, by their full names. */
export type HostMethods = Record<string, HostMethod>;

/** `first` runs checks that take precedence over validating the parameters. */
export function method<S extends z.ZodType>(
  permission: PluginPermission | null,
  occasion: Occasion,
  schema: S,
  run: (params: z.output<S>, caller: Caller) => unknown,
  first?: (caller: Caller) => void,
): HostMethod {
  return {
    permission,
    occasion,
    call(params, caller) {
      first?.(caller);
      return run(parseOrThrow(schema, params), caller);
    },
  };
}

export function parseOrThrow<S extends z.ZodType>(schema: S, given: unknown): z.output<S> {
  const { success, data, error } = schema.safeParse(given);
  if (!success) throw invalid(error.issues[0]!.message);
  return data;
}

/** Returned instead of a value when the window has to do the work. */
export class WindowWork {
  constructor(readonly operation: RendererOp) {}
}

export const runInWindow = (operation: RendererOp): WindowWork => new WindowWork(operation);

/** A refusal whose reason the plug-in receives; any other failure reaches it without details. */
export class RpcFailure extends Error {
  override name = "RpcFailure";

  constructor(
    readonly code: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message);
  }
}

export const invalid = (message: string) => new RpcFailure(RPC_ERRORS.INVALID_PARAMS, message);
export const notAvailable = (message: string) => new RpcFailure(RPC_ERRORS.NOT_AVAILABLE, message);
export const noContext = (message: string) => new RpcFailure(RPC_ERRORS.NO_CONTEXT, message);
export const denied = (message: string) => new RpcFailure(RPC_ERRORS.PERMISSION_DENIED, message);
