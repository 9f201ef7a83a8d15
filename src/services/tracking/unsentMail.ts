import type { TrackedMessage } from "../../common/records/tracking";
import type { MailDb } from "../../core/mailDb";

/** Leaves out the recipients whose mail is still in the outbox: it hasn't been sent, let alone delivered. */
export function withoutUnsent(store: Pick<MailDb, "listOutbox">, list: TrackedMessage[]): TrackedMessage[] {
  const waiting = new Set(
    store
      .listOutbox()
      .flatMap(({ payload }) =>
        payload?.kind === "send"
          ? payload.envelope.to.map((to) => `${payload.envelope.messageId} ${to}`)
          : [],
      ),
  );
  if (waiting.size === 0) return list;
  return list
    .map((tracked) => ({
      ...tracked,
      recipients: tracked.recipients.filter(({ email }) => !waiting.has(`${tracked.messageId} ${email}`)),
    }))
    .filter(({ recipients }) => recipients.length > 0);
}
