import type { DraftAttachment } from "../../common/records/drafts";

/** What a plug-in may do to a draft that is being written; its fields were checked before they come here. */
export type ComposeOperation = { draftId: string } & (
  | { kind: "compose.insertText"; text: string }
  | { kind: "compose.insertHtml"; html: string }
  | { kind: "compose.setSubject"; subject: string }
  | { kind: "compose.addAttachment"; attachment: DraftAttachment }
  | { kind: "compose.removeAttachment"; index: number }
  | { kind: "compose.replaceAttachment"; index: number; attachment: DraftAttachment }
);

export const RPC_ERRORS = { INVALID_PARAMS: -32602, INTERNAL: -32603, NO_CONTEXT: -32007 } as const;

/** A failure that the plug-in is told of. */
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

export const pluginBridge = {
  /** The answer takes the handler away, unless another has taken its place. */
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
