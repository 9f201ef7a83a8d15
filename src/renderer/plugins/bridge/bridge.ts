import {
  type FrameContext,
  isRpcMessage,
  RPC_ERRORS,
  RPC_PROTOCOL,
  type RpcError,
  type RpcHookResult,
  type RpcRequest,
  type RpcResponse,
} from "../../../common/plugins/messages";
import { useStore } from "../../store/store";
import { OpFailure } from "../pluginBridge";
import { inTurn, isFlooding, refuse, weightOf, withinLimit } from "./flood";
import { hearGuard, watchKeyboard } from "./focusGuard";
import { expel, frameAround, framesOf, type PluginFrame, post, waitingFrames } from "./frames";
import { execute } from "./operations";
import { forFrame, fromFrame } from "./wholeMail";

/**
 * Passes on what plug-ins' frames, this window and the core say to each other. Begins once and goes on for as long as
 * the page lives.
 */
export function startBridge(): void {
  window.addEventListener("message", onMessage);
  watchKeyboard();

  mail.on("plugins:hook", async ({ pluginId, message }) => {
    const frame = framesOf(pluginId).find(({ surface, ready }) => surface === "background" && ready);
    if (frame) {
      frame.questions.add(message.id);
      return post(frame, await forFrame(message));
    }
    const error = { code: RPC_ERRORS.NOT_AVAILABLE, message: "background frame is not running" };
    const answer = { nuvelo: RPC_PROTOCOL, type: "hookResult", id: message.id, error };
    mail.plugins.hookResult(pluginId, answer).catch(() => {});
  });
  mail.on("plugins:event", ({ pluginId, message, surfaces }) => {
    for (const frame of framesOf(pluginId)) {
      if (frame.ready && (surfaces?.includes(frame.surface) ?? true)) post(frame, message);
    }
  });
  // Nobody is welcomed while the program is locked.
  mail.on("lock:changed", ({ locked }) => {
    if (!locked) for (const frame of waitingFrames()) void welcome(frame);
  });
}

function onMessage(event: MessageEvent): void {
  const { source } = event;
  const frame = frameAround(source);
  if (!frame) return;
  if (isFlooding(frame)) {
    expel(frame, "flood");
    return;
  }
  if (frame.element.contentWindow !== source) return;
  // The browser unpacks a message only now, which takes long for a large one.
  const { data } = event;
  if (hearGuard(frame, event)) return;
  if (!isRpcMessage(data)) refuse(frame, weightOf(data));
  else if (data.type === "hello") {
    frame.saidHello = true;
    void welcome(frame);
  } else if (data.type === "request") {
    void answer(frame, data).then((response) => post(frame, response));
  } else if (data.type === "hookResult" && frame.questions.delete(data.id)) {
    void passAnswer(frame, data);
  } else refuse(frame, weightOf(data));
}

async function passAnswer(frame: PluginFrame, answer: RpcHookResult): Promise<void> {
  const { nuvelo, type, id } = answer;
  const pass = (checked: RpcHookResult) => mail.plugins.hookResult(frame.pluginId, checked);
  await withinLimit(frame, answer, async () => pass(await fromFrame(answer)))
    .catch((error) => pass({ nuvelo, type, id, error: asRpcError(error) }))
    .catch(() => {});
}

async function welcome(frame: PluginFrame): Promise<void> {
  const info = await mail.plugins.welcome(frame.pluginId, frame.surface).catch(() => null);
  if (!info) return;
  frame.ready = true;
  const isDark = document.documentElement.classList.contains("dark");
  post(frame, { ...info, theme: isDark ? "dark" : "light" });
}

/** Always one answer, whatever fails. */
async function answer(frame: PluginFrame, request: RpcRequest): Promise<RpcResponse> {
  const envelope = { nuvelo: RPC_PROTOCOL, type: "response", id: request.id } as const;
  try {
    const { response, rendererOp } = await withinLimit(frame, request, () =>
      inTurn(frame, () => mail.plugins.rpc(frame.pluginId, request, contextOf(frame))),
    );
    return rendererOp ? { ...envelope, result: (await execute(frame, rendererOp)) ?? null } : response;
  } catch (error) {
    return { ...envelope, error: asRpcError(error) };
  }
}

function asRpcError(error: unknown): RpcError {
  if (error instanceof OpFailure) return { code: error.code, message: error.message };
  return { code: RPC_ERRORS.INTERNAL, message: "Internal error" };
}

function contextOf({ surface }: PluginFrame): FrameContext {
  const { activeId, composers } = useStore.getState();
  return { surface, currentMessageId: activeId, activeDraftId: composers.at(-1)?.id ?? null };
}
