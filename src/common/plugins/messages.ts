import type { Draft, DraftAttachment } from "../records/drafts";
import type { Attachment, MessageBody, MessageFlags, MessageRef, MessageSummary } from "../records/messages";
import type { PluginPermission } from "./permissions";

/** The messages between a plug-in's frame, the window and the core. */

export const RPC_PROTOCOL = 1;

export const RPC_ERRORS = {
  PARSE: -32700,
  INVALID_REQUEST: -32600,
  METHOD_NOT_FOUND: -32601,
  INVALID_PARAMS: -32602,
  INTERNAL: -32603,
  PERMISSION_DENIED: -32001,
  DOMAIN_NOT_ALLOWED: -32002,
  PLUGIN_DISABLED: -32003,
  TIMEOUT: -32005,
  NOT_AVAILABLE: -32006,
  NO_CONTEXT: -32007,
} as const;

export interface RpcError {
  code: number;
  message: string;
  data?: unknown;
}

interface Envelope {
  nuvelo: typeof RPC_PROTOCOL;
}
type Outcome = { result: unknown; error?: undefined } | { error: RpcError; result?: undefined };

/** The frame's first message. */
export type RpcHello = Envelope & { type: "hello"; apiVersion: string; sdkVersion?: string };
/** The answer to it: information about the host. */
export type HostInfo = Envelope & {
  type: "welcome";
  pluginId: string;
  hostApiVersion: string;
  granted: PluginPermission[];
  locale: string;
  /** The core always says "light"; the window puts its own theme in. */
  theme: "light" | "dark";
  appVersion: string;
};
export type RpcRequest = Envelope & { type: "request"; id: string; method: string; params?: unknown };
export type RpcResponse = Envelope & { type: "response"; id: string } & Outcome;
/** The host asks the plug-in's background frame, and waits for one answer. */
export type RpcHook = Envelope & { type: "hook"; id: string; hook: string; payload: unknown };
export type RpcHookResult = Envelope & { type: "hookResult"; id: string } & Outcome;
/** An event: no reply is expected. */
export type RpcEvent = Envelope & { type: "event"; event: string; payload: unknown };

export type RpcMessage = RpcHello | HostInfo | RpcRequest | RpcResponse | RpcHook | RpcHookResult | RpcEvent;

const REQUIRED_TEXTS: Record<RpcMessage["type"], readonly string[]> = {
  hello: ["apiVersion"],
  welcome: ["pluginId"],
  request: ["id", "method"],
  response: ["id"],
  hook: ["id", "hook"],
  hookResult: ["id"],
  event: ["event"],
};

/** Whether a value is a message at all. Its other fields are still unchecked. */
export function isRpcMessage(value: unknown): value is RpcMessage {
  if (typeof value !== "object" || value === null) return false;
  const message = value as Record<string, unknown>;
  // Pages written for the former product still use its name.
  if ((message.nuvelo ?? message.zm47) !== RPC_PROTOCOL) return false;
  const { type } = message;
  if (typeof type !== "string" || !Object.hasOwn(REQUIRED_TEXTS, type)) return false;
  return REQUIRED_TEXTS[type as RpcMessage["type"]].every((field) => typeof message[field] === "string");
}

/** Where in the window a plug-in's frame is shown. */
export type PluginSurface = "background" | "sidebar" | "dialog" | "settings";

/** The window's state at the time of a frame's request. */
export interface FrameContext {
  surface: PluginSurface;
  /** The message open in the reading pane. */
  currentMessageId: string | null;
  /** The draft of the composer that was opened last. */
  activeDraftId: string | null;
  /** The user has clicked in one of the plug-in's pages, or run one of its commands, in the last 5 seconds. */
  hasRecentClick: boolean;
}

export interface OperationAttachment {
  filename: string;
  mimeType: string;
  base64: string;
}

export interface PluginDialogSpec {
  pluginId: string;
  /** A page of the plug-in. */
  entry: string;
  title?: string;
  /** In pixels. */
  width?: number;
  height?: number;
}

/** Null while no letter is open. */
type OnDraft = { draftId: string | null };

/**
 * An operation that the core has checked and only the window can perform; the frame's answer waits for it.
 */
export type RendererOp =
  | { kind: "ui.showSidebar"; pluginId: string }
  | { kind: "ui.showToast"; text: string }
  | ({ kind: "ui.openDialog" } & PluginDialogSpec)
  | { kind: "ui.closeDialog"; pluginId: string }
  | (OnDraft & { kind: "compose.insertText"; text: string })
  | (OnDraft & { kind: "compose.insertHtml"; html: string; allowedDomains: string[] })
  | (OnDraft & { kind: "compose.setSubject"; subject: string })
  | (OnDraft & { kind: "compose.getDraft" })
  | (OnDraft & { kind: "compose.addAttachment"; attachment: OperationAttachment })
  | (OnDraft & { kind: "compose.listAttachments" })
  | (OnDraft & {
      kind: "compose.readAttachment";
      index: number;
      range?: { offset: number; length: number };
    })
  | (OnDraft & { kind: "compose.sizeLimit" })
  | (OnDraft & { kind: "compose.removeAttachment"; index: number })
  | (OnDraft & { kind: "compose.replaceAttachment"; index: number; attachment: OperationAttachment })
  | {
      kind: "compose.open";
      to: string[];
      cc: string[];
      subject: string;
      text?: string;
      html?: string;
      /** The hosts that pictures in `html` may come from. */
      allowedDomains?: string[];
      accountId?: string;
      /** The plug-in's answer, in place of the new draft's id. */
      result?: unknown;
    };

/** The answer to a frame's request; any operation runs first, and its value replaces the result. */
export interface BrokerResult {
  response: RpcResponse;
  rendererOp?: RendererOp;
}

/** A message as plug-ins see it. */
export interface PluginMessageMeta
  extends MessageRef,
    Pick<
      MessageSummary,
      "threadId" | "subject" | "from" | "to" | "cc" | "date" | "snippet" | "hasAttachments"
    > {
  flags: Pick<MessageFlags, "seen" | "flagged" | "answered">;
  /** The inbox tab; null outside the inbox. */
  category: string | null;
}

export interface PluginMessage extends PluginMessageMeta, Pick<MessageBody, "text" | "html" | "headers"> {
  attachments: Pick<Attachment, "id" | "filename" | "mimeType" | "size" | "isInline">[];
}

/** A draft as plug-ins see it. */
export interface PluginDraft
  extends Pick<Draft, "id" | "accountId" | "to" | "cc" | "bcc" | "subject" | "html" | "text" | "inReplyTo"> {
  from: string;
  attachments: Pick<DraftAttachment, "filename" | "mimeType">[];
}
