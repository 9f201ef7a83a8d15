import type { RendererOp } from "../../common/plugins/messages";
import { RPC_ERRORS } from "../../common/plugins/messages";

/** An operation that a plug-in may perform on an open draft. Its fields have already been validated. */
export type ComposeOperation = {
  draftId: string;
  /** If false, text goes in, but the cursor stays where the user is. */
  takesKeyboard: boolean;
} & Extract<
  RendererOp,
  {
    kind:
      | "compose.insertText"
      | "compose.insertHtml"
      | "compose.setSubject"
      | "compose.addAttachment"
      | "compose.removeAttachment"
      | "compose.replaceAttachment";
  }
>;

/** A failure that is reported to the plug-in. */
export class OpFailure extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

type ComposeHandler = (operation: ComposeOperation) => null;

const composers = new Map<string, ComposeHandler>();

/** Connects compose windows and plug-ins. */
export const pluginBridge = {
  /** Returns a function that removes the handler, unless another has replaced it. */
  registerComposer(draftId: string, handler: ComposeHandler): () => void {
    composers.set(draftId, handler);
    return () => {
      if (composers.get(draftId) === handler) composers.delete(draftId);
    };
  },

  runComposeOperation(operation: ComposeOperation): null {
    const handler = composers.get(operation.draftId);
    if (!handler) throw new OpFailure(RPC_ERRORS.NO_CONTEXT, "That composer is not open");
    return handler(operation);
  },
};
