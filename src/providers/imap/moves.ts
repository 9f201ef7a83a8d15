import type { CopyResponseObject, ImapFlow } from "imapflow";
import type { Folder } from "../../common/records/accounts";
import { MailboxRenumberedError } from "../mailProvider";
import { pairSameMail } from "../mailTraits";
import { expungeAndVerify } from "./changes";
import { fetchTraits } from "./envelopes";
import { assertDone, type ImapConnection } from "./imapConnection";
import { toUids, uidSets } from "./uids";

const TRIES_MAX = 2;

/** Returns old UID → new UID, as far as the server reports them. Throws when any of the mail has not moved. */
export async function move(
  connection: ImapConnection,
  folder: Folder,
  remoteIds: readonly string[],
  destination: Folder,
): Promise<Map<string, string>> {
  const uids = toUids(remoteIds);
  if (uids.length === 0) return new Map();
  await connection.connect();
  const mustCopy = connection.capabilities?.move === false;
  const moved = await (mustCopy ? copyAndDelete : moveByCommand)(connection, folder, uids, destination);
  // If the server has renumbered the destination since its last sync, the new UIDs would match the wrong
  // mail.
  return new Map(
    [...moved]
      .filter(([, { uidValidity }]) => isSameGeneration(destination, uidValidity))
      .map(([before, { uid }]) => [before, uid]),
  );
}

/** The new location of each moved message, by its old UID. */
type NewUids = Map<string, { uid: string; uidValidity: number }>;

const isSameGeneration = (folder: Folder, uidValidity: number) =>
  !folder.uidValidity || !uidValidity || folder.uidValidity === uidValidity;

async function moveByCommand(
  connection: ImapConnection,
  folder: Folder,
  uids: readonly number[],
  destination: Folder,
): Promise<NewUids> {
  const newUids: NewUids = new Map();
  const work = async (client: ImapFlow) => {
    let left = uids;
    // If another device has just removed one of them, servers move none and say so; the next try moves the
    // rest.
    for (let tries = 0; left.length > 0 && tries < TRIES_MAX; tries++) {
      for (const range of uidSets(left)) {
        addNewUids(newUids, await client.messageMove(range, destination.remoteId, { uid: true }));
      }
      left = await findUnmoved(
        client,
        folder,
        left.filter((uid) => !newUids.has(String(uid))),
      );
    }
    assertMoved(left, uids, folder, destination);
  };
  await connection.withFolder(folder, work);
  return newUids;
}

/** For servers without MOVE: nothing is deleted until its copy is known to exist. */
async function copyAndDelete(
  connection: ImapConnection,
  folder: Folder,
  uids: readonly number[],
  destination: Folder,
): Promise<NewUids> {
  const copies: NewUids = new Map();
  const options = { fresh: true, uidValidity: folder.uidValidity };
  const status = await connection.run((client) => client.status(destination.remoteId, { uidNext: true }));
  const unreported = await connection.withMailbox(
    folder.remoteId,
    async (client) => {
      for (const range of uidSets(uids)) {
        const copied = await client.messageCopy(range, destination.remoteId, { uid: true });
        assertDone(client, copied, `The server refused to copy mail to ${destination.name}`);
        addNewUids(copies, copied);
      }
      return fetchTraits(client, uidSets(uids.filter((uid) => !copies.has(String(uid)))));
    },
    options,
  );
  if (unreported.length > 0) {
    const since = (status ? status.uidNext : undefined) ?? 1;
    await connection.withMailbox(
      destination.remoteId,
      async (client, mailbox) => {
        const listed = await fetchTraits(client, [`${since}:*`]);
        // "*" matches the newest message, however old that is.
        const arrived = listed.filter(({ remoteId }) => Number(remoteId) >= since);
        const uidValidity = Number(mailbox.uidValidity);
        for (const [original, { remoteId }] of await pairSameMail(unreported, arrived)) {
          copies.set(original.remoteId, { uid: remoteId, uidValidity });
        }
      },
      { fresh: true },
    );
  }
  await expungeAndVerify(connection, folder, [...copies.keys()]).catch((error) => {
    if (!(error instanceof MailboxRenumberedError)) throw error;
    // Trying again with the new UIDs would copy the mail once more. The next move finds these copies first.
    throw new Error(`The server renumbered ${folder.name} before its mail was deleted`, { cause: error });
  });
  const uncopied = unreported.filter(({ remoteId }) => !copies.has(remoteId));
  assertMoved(uncopied, uids, folder, destination);
  return copies;
}

function addNewUids(newUids: NewUids, answer: CopyResponseObject | false): void {
  if (!answer) return;
  const uidValidity = Number(answer.uidValidity);
  for (const [before, after] of answer.uidMap ?? []) {
    newUids.set(String(before), { uid: String(after), uidValidity });
  }
}

async function findUnmoved(client: ImapFlow, folder: Folder, uids: readonly number[]): Promise<number[]> {
  const left: number[] = [];
  const asked = new Set(uids);
  for (const range of uidSets(uids)) {
    const found = await client.search({ uid: range }, { uid: true });
    assertDone(client, found, `The server does not tell whether mail in ${folder.name} was moved`);
    // Some servers return all messages for any search, and everything in `left` is moved again.
    left.push(...(found || []).filter((uid) => asked.has(uid)));
  }
  return left;
}

function assertMoved(
  left: readonly unknown[],
  { length }: readonly number[],
  { name }: Folder,
  to: Folder,
): void {
  if (left.length === 0) return;
  throw new Error(`The server kept ${left.length} of ${length} message(s) in ${name} instead of ${to.name}`);
}
