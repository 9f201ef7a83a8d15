import type {
  BlockEntry,
  BlockList,
  BlockPreview,
  BlockRequest,
  BlockResult,
  BlockSender,
} from "../../common/records/blocking";

export interface BlockingRequests {
  preview(senders: BlockSender[]): BlockPreview;
  block(request: BlockRequest): BlockResult;
  unblock(pattern: string): BlockEntry | null;
  /** Undoes `unblock`, given the entry that it returned. */
  restore(entry: BlockEntry): void;
  list(): BlockList;
}

export interface BlockingEvents {
  "blocking:changed": Record<string, never>;
}
