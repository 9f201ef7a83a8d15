import { rmSync } from "node:fs";
import { join } from "node:path";
import type { ImapFlow } from "imapflow";
import type { MailServers, MailUser } from "../../test/servers/mailServers";
import { withClient } from "../../test/servers/readMailbox";

/** Acts as the user's phone on the same mailbox, over a reliable connection. */
export class OtherProgram {
  constructor(
    private readonly servers: MailServers,
    private readonly user: MailUser,
    private readonly random: () => number,
  ) {}

  /** Moves or stars a random message in a folder, and returns its subject. */
  async touch(folder: string, destinations: readonly string[]): Promise<string | undefined> {
    return withClient(this.servers, this.user, async (client) => {
      const message = await this.anyOf(client, folder);
      if (!message) return undefined;
      const destination = destinations[Math.floor(this.random() * destinations.length)];
      if (destination && destination !== folder) {
        await client.messageMove(message.uid, destination, { uid: true });
      } else {
        await client.messageFlagsAdd(message.uid, ["\\Flagged"], { uid: true });
      }
      return message.subject;
    });
  }

  private async anyOf(client: ImapFlow, folder: string) {
    const { exists } = await client.mailboxOpen(folder);
    if (exists === 0) return undefined;
    const number = 1 + Math.floor(this.random() * exists);
    const message = await client.fetchOne(String(number), { uid: true, envelope: true });
    return message ? { uid: String(message.uid), subject: message.envelope?.subject ?? "" } : undefined;
  }
}

/** Makes the server renumber a folder, as it does after a restore from backup. */
export function renumber(servers: MailServers, user: MailUser, folder: string): void {
  const maildir = folder === "INBOX" ? servers.maildir(user) : join(servers.maildir(user), `.${folder}`);
  for (const name of ["dovecot-uidlist", "dovecot.index", "dovecot.index.log", "dovecot.index.cache"]) {
    rmSync(join(maildir, name), { force: true });
  }
}

/** Replaces a folder with a new one that holds the same mail. */
export async function rebuild(servers: MailServers, user: MailUser, folder: string): Promise<void> {
  await withClient(servers, user, async (client) => {
    await client.mailboxRename(folder, "Former");
    await client.mailboxCreate(folder);
    await client.mailboxOpen("Former");
    await client.messageCopy("1:*", folder);
    await client.mailboxDelete("Former");
  });
}
