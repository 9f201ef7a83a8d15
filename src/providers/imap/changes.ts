import { type Duplex, Transform, type Writable } from "node:stream";
import type { ImapFlow } from "imapflow";
import type { Folder } from "../../common/records/accounts";
import type { MessageFlags } from "../../common/records/messages";
import { messageIdOf } from "../../core/mime/messageId";
import type { AppendFlags } from "../mailProvider";
import { FLAG_MAP } from "./envelopes";
import { assertDone, type ImapConnection, signOut } from "./imapConnection";
import { searchHeader } from "./searches";
import { toUids, uidSets } from "./uids";

/** On a slow connection, a larger message takes minutes. It has a connection of its own, so that nothing else waits. */
export const LARGE_MESSAGE_BYTES = 262_144;
const CHUNK_BYTES = 65_536;

export async function setFlags(
  connection: ImapConnection,
  folder: Folder,
  remoteIds: readonly string[],
  patch: Partial<MessageFlags>,
): Promise<void> {
  const uids = toUids(remoteIds);
  if (uids.length === 0) return;
  await connection.withFolder(folder, async (client, { permanentFlags }) => {
    const acceptsNewKeywords = !permanentFlags || permanentFlags.has("\\*");
    const flagsWith = (value: boolean) =>
      (Object.keys(FLAG_MAP) as (keyof MessageFlags)[])
        .filter((name) => patch[name] === value)
        .map((name) => FLAG_MAP[name])
        .filter((flag) => flag.startsWith("\\") || acceptsNewKeywords || permanentFlags?.has(flag));
    const refusal = `The server refused to change flags in ${folder.name}`;
    const [added, removed] = [flagsWith(true), flagsWith(false)];
    const options = { uid: true, silent: true };
    for (const range of uidSets(uids)) {
      if (added.length > 0) {
        assertDone(client, await client.messageFlagsAdd(range, added, options), refusal);
      }
      if (removed.length > 0) {
        assertDone(client, await client.messageFlagsRemove(range, removed, options), refusal);
      }
    }
  });
}

/** Deletes permanently, and verifies that the mail is gone. */
export async function expungeAndVerify(
  connection: ImapConnection,
  folder: Folder,
  remoteIds: readonly string[],
): Promise<void> {
  const uids = toUids(remoteIds);
  if (uids.length === 0) return;
  await connection.withFolder(folder, async (client) => {
    const asked = new Set(uids);
    let kept = 0;
    let isRefused = false;
    for (const range of uidSets(uids)) {
      const isAccepted = await expunge(client, folder, range, asked);
      const found = await client.search({ uid: range }, { uid: true });
      assertDone(client, found, `The server does not tell whether mail in ${folder.name} was deleted`);
      const left = (found || []).filter((uid) => asked.has(uid));
      if (left.length === 0) continue;
      kept += left.length;
      isRefused ||= !isAccepted;
    }
    if (kept === 0) return;
    throw new Error(
      `The server kept ${kept} of ${uids.length} message(s) in ${folder.name}` +
        (isRefused ? " (it refused the delete)" : ""),
    );
  });
}

/**
 * Without UIDPLUS, EXPUNGE removes all mail that is marked as deleted. Mail that another client has marked is
 * therefore unmarked temporarily; if the connection drops at that point, it stays unmarked.
 */
async function expunge(
  client: ImapFlow,
  folder: Folder,
  range: string,
  chosen: ReadonlySet<number>,
): Promise<boolean> {
  const remove = () => client.messageDelete(range, { uid: true });
  if (client.capabilities.has("UIDPLUS")) return remove();
  const listOthersMarked = async () =>
    (await listMarkedAsDeleted(client, folder)).filter((uid) => !chosen.has(uid));
  const spared = uidSets(await listOthersMarked());
  const options = { uid: true, silent: true };
  try {
    for (const others of spared) await client.messageFlagsRemove(others, [FLAG_MAP.deleted], options);
    if (spared.length > 0 && (await listOthersMarked()).length > 0) return false;
    return await remove();
  } finally {
    for (const others of spared) {
      const isMarked = await client.messageFlagsAdd(others, [FLAG_MAP.deleted], options);
      if (!isMarked) console.warn("[sync] Mail that was marked as deleted could not be marked again");
    }
  }
}

async function listMarkedAsDeleted(client: ImapFlow, folder: Folder): Promise<number[]> {
  await client.noop();
  const found = await client.search({ deleted: true }, { uid: true });
  assertDone(client, found, `The server refused to search ${folder.name}`);
  const marked: number[] = [];
  // Some servers return all messages for any search.
  for (const range of uidSets(found || [])) {
    for await (const { uid, flags } of client.fetch(range, { uid: true, flags: true }, { uid: true })) {
      if (uid && flags?.has(FLAG_MAP.deleted)) marked.push(uid);
    }
  }
  return marked;
}

/** Stores a message and returns its UID, or "appended:" and a time when the UID is unknown. */
export async function append(
  connection: ImapConnection,
  folder: Folder,
  raw: Uint8Array,
  flags: AppendFlags,
): Promise<string> {
  const names = (["seen", "flagged", "draft"] as const)
    .filter((name) => flags[name])
    .map((name) => FLAG_MAP[name]);
  const message = Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength);
  const appendWith = (client: ImapFlow) => client.append(folder.remoteId, message, names);
  const stored = await (message.length > LARGE_MESSAGE_BYTES
    ? onSeparateConnection(connection, message.length, appendWith)
    : connection.run(appendWith));
  if (!stored) throw new Error(`The server did not store a message in ${folder.name}`);
  if (stored.uid) return String(stored.uid);

  const messageId = messageIdOf(message);
  const found = messageId
    ? await searchHeader(connection, folder, "Message-ID", messageId).catch(() => [])
    : [];
  return found.at(-1) ?? `appended:${Date.now()}`;
}

async function onSeparateConnection<T>(
  connection: ImapConnection,
  bytes: number,
  work: (client: ImapFlow) => Promise<T>,
): Promise<T> {
  const client = await connection.newClient({ socketTimeout: 60_000 + 1000 * Math.ceil(bytes / 16_384) });
  try {
    await client.connect();
    writeInChunks(client);
    return await work(client);
  } finally {
    await signOut(client);
  }
}

/** The library writes a whole message to the socket, which encrypts it in one blocking step. */
function writeInChunks(client: ImapFlow): void {
  const writer = client as unknown as { socket: Duplex; writeSocket: Writable };
  // A compressed connection already writes in small pieces.
  if (writer.writeSocket !== writer.socket) return;
  const chunks = new Transform({
    transform(data: Buffer, _, done) {
      for (let at = 0; at < data.length; at += CHUNK_BYTES) this.push(data.subarray(at, at + CHUNK_BYTES));
      done();
    },
  });
  chunks.pipe(writer.socket, { end: false });
  writer.writeSocket = chunks;
}
