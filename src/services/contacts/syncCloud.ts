import type { GoogleSyncState, GraphSyncState } from "../../common/records/contacts";
import { GooglePeopleClient } from "./cloud/googlePeopleClient";
import { MicrosoftGraphClient } from "./cloud/microsoftGraphClient";
import type { ContactRun, ContactSyncDeps } from "./contactSyncEngine";
import { deleteContacts, writeContacts } from "./writeContacts";

/** Downloads the contacts of an account that signed in with Google or Microsoft. */
export async function syncCloud(
  { db, accessToken, fetch }: ContactSyncDeps,
  { account, syncRecord, signal }: ContactRun,
  source: "google" | "microsoft",
): Promise<void> {
  const { book } = db;
  const options = { getToken: () => accessToken(account, source), signal, ...(fetch && { fetch }) };
  const { upserts, deletes, fullCollections, state } =
    source === "google"
      ? await new GooglePeopleClient(options).sync(syncRecord.state as GoogleSyncState)
      : await new MicrosoftGraphClient(options).sync(syncRecord.state as GraphSyncState);
  signal.throwIfAborted();

  const listed = new Set(upserts.map(({ collection, sourceId }) => `${collection} ${sourceId}`));
  const vanished: string[] = [];
  for (const collection of fullCollections) {
    const known = await book.etags(account.id, source, collection);
    for (const id of known.keys()) if (!listed.has(`${collection} ${id}`)) vanished.push(id);
  }
  await deleteContacts(db, account.id, source, [...deletes, ...vanished], signal);
  await writeContacts(db, account.id, source, upserts, signal);
  signal.throwIfAborted();
  book.setSync(account.id, source, { state });
}
