import type { ImapFlow, SearchObject } from "imapflow";
import type { Folder } from "../../common/records/accounts";
import type { MessageEnvelope } from "../../common/records/messages";
import type { UidFilter, UidListing } from "../../common/records/sync";
import { parseHeaderFields } from "../../core/categories/headers";
import { withoutBrackets } from "../../core/mime/messageId";
import { findClosestMatches, isSameMail, type ListedMail, type MailTraits } from "../mailTraits";
import { fetchEnvelopes, fetchTraits } from "./envelopes";
import type { ImapConnection } from "./imapConnection";
import { uidSets } from "./uids";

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

/** The newest messages whose subject, sender or body contains the text. */
export async function searchServer(
  connection: ImapConnection,
  query: string,
  folder: Folder | null,
  limit: number,
): Promise<MessageEnvelope[]> {
  if (!folder) return [];
  return connection.withMailbox(
    folder.remoteId,
    async (client) => {
      const wanted = { or: [{ subject: query }, { from: query }, { body: query }] };
      const found = (await client.search(wanted, { uid: true })) || [];
      return fetchEnvelopes(client, folder, found.sort((a, b) => b - a).slice(0, limit));
    },
    { fresh: true },
  );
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
