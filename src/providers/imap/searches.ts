import type { ImapFlow, SearchObject } from "imapflow";
import type { Folder } from "../../common/records/accounts";
import type { UidFilter, UidListing } from "../../common/records/sync";
import { parseHeaderFields } from "../../core/categories/headers";
import { SEARCH_RESULTS_MAX } from "../../core/mail/search";
import { withoutBrackets } from "../../core/mime/messageId";
import { MailboxRenumberedError } from "../mailProvider";
import { findClosestMatches, isSameMail, type ListedMail, type MailTraits } from "../mailTraits";
import { fetchTraits } from "./envelopes";
import { type ImapConnection, signOut } from "./imapConnection";
import { uidSets } from "./uids";

/** Few enough for the first results to come soon, and for a search to end soon after the user has left it. */
const SEARCH_BATCH = 1000;

export function listUids(
  connection: ImapConnection,
  folder: Folder,
  { seen, flagged, before }: UidFilter = {},
): Promise<UidListing> {
  const criteria: SearchObject = {
    ...(seen !== undefined && { seen }),
    ...(flagged !== undefined && { flagged }),
    ...(before && { before }),
  };
  return connection.withMailbox(folder.remoteId, async (client, mailbox) => {
    await client.noop();
    const all = Object.keys(criteria).length === 0;
    const uids = await client.search(all ? { all } : criteria, { uid: true });
    if (!uids) throw new Error(`The server refused to list ${folder.name}`);
    return {
      uids,
      uidValidity: Number(mailbox.uidValidity) || null,
      uidNext: mailbox.uidNext || null,
    };
  });
}

/**
 * Finds mail that contains all the words, and yields its UIDs part by part, the newest first. This can take minutes, so
 * it has a connection of its own, which it closes when the caller stops.
 */
export async function* searchServer(
  connection: ImapConnection,
  folders: readonly Folder[],
  words: readonly string[],
) {
  const client = await connection.newClient();
  let failure: unknown = null;
  try {
    await client.connect();
    for (const folder of folders) {
      try {
        yield* searchFolder(client, folder, words);
      } catch (error) {
        if (!client.usable) throw error;
        failure ??= error;
      }
    }
  } finally {
    void signOut(client);
  }
  if (failure) throw failure;
}

async function* searchFolder(client: ImapFlow, folder: Folder, words: readonly string[]) {
  const { exists, uidValidity } = await client.mailboxOpen(folder.remoteId, { readOnly: true });
  if ((Number(uidValidity) || null) !== folder.uidValidity)
    throw new MailboxRenumberedError(Number(uidValidity));
  const lacks = (word: string) => ({
    not: { or: [{ subject: word }, { from: word }, { to: word }, { cc: word }, { body: word }] },
  });
  let count = 0;
  for (let last = exists; last > 0 && count < SEARCH_RESULTS_MAX; last -= SEARCH_BATCH) {
    const seq = `${Math.max(1, last - SEARCH_BATCH + 1)}:${last}`;
    // Nested, because the library can't join several "or" with "and".
    const uids = await client.search({ seq, not: { or: words.map(lacks) } }, { uid: true });
    if (!uids) throw new Error(`The server refused to search ${folder.name}`);
    const newest = uids.reverse().slice(0, SEARCH_RESULTS_MAX - count);
    count += newest.length;
    yield { folder, uids: newest };
  }
}

/** Returns UIDs in ascending order. A refused search throws, so an empty result always means "not found". */
export function searchHeader(
  connection: ImapConnection,
  folder: Folder,
  name: string,
  value: string,
): Promise<string[]> {
  return connection.withMailbox(
    folder.remoteId,
    async (client) => {
      const id = withoutBrackets(value) ?? "";
      // Some clients omit the angle brackets.
      for (const text of name === "Message-ID" ? [`<${id}>`, id] : [id]) {
        const found = await client.search({ header: { [name]: text } }, { uid: true });
        if (!found) throw new Error(`The server refused to search ${folder.name}`);
        const uids = await filterByHeader(client, found, name, id);
        if (uids.length > 0) return uids.map(String);
      }
      return [];
    },
    { fresh: true },
  );
}

/**
 * Servers match a text anywhere in the field, so "5@host" would also find "<15@host>", and some return all
 * messages for any search.
 */
async function filterByHeader(
  client: ImapFlow,
  found: readonly number[],
  name: string,
  id: string,
): Promise<number[]> {
  const uids: number[] = [];
  for (const range of uidSets(found)) {
    for await (const { uid, headers } of client.fetch(range, { uid: true, headers: [name] }, { uid: true })) {
      if (withoutBrackets(parseHeaderFields(headers)[name.toLowerCase()]) === id) uids.push(uid);
    }
  }
  return uids;
}

/** A brief listing of every message in a folder. */
export function listMail(connection: ImapConnection, folder: Folder): Promise<ListedMail[]> {
  return connection.withMailbox(
    folder.remoteId,
    async (client, { exists }) => (exists === 0 ? [] : fetchTraits(client, ["1:*"])),
    { fresh: true, uidValidity: folder.uidValidity },
  );
}

/**
 * Finds a message whose UID is unknown, with any identical copies of it. With `exactly`, another message with the same
 * Message-ID, such as the copy from a mailing list, is never accepted instead.
 */
export function findMail(
  connection: ImapConnection,
  folder: Folder,
  wanted: MailTraits,
  { exactly = false } = {},
): Promise<ListedMail[]> {
  return connection.withMailbox(
    folder.remoteId,
    async (client) => {
      const { messageId, size } = wanted;
      const search = (query: SearchObject) => client.search(query, { uid: true });
      const searchBySize = (least: number, most: number) =>
        search({ larger: Math.max(0, least - 1), smaller: most + 1 });
      const chooseAmong = async (found: Awaited<ReturnType<typeof search>>) => {
        const listed = await fetchTraits(client, found ? uidSets(found) : ["1:*"]);
        return exactly
          ? listed.filter((each) => isSameMail(wanted, each))
          : findClosestMatches(wanted, listed);
      };
      // Some servers refuse header searches, or all but the simplest searches.
      const withId = messageId !== null && (await search({ header: { "Message-ID": messageId } }));
      if (withId) return chooseAmong(withId);
      const sameSize = await searchBySize(size, size);
      const same = await chooseAmong(sameSize);
      // Courier searches by file size but reports the size with CRLF line endings, which is larger.
      return same.length > 0 || !sameSize
        ? same
        : chooseAmong(await searchBySize(Math.floor(size / 2), size * 2));
    },
    { fresh: true, uidValidity: folder.uidValidity },
  );
}
