import { ImapFlow } from "imapflow";
import type { MailServers, MailUser } from "./mailServers";

interface ServerMessage {
  uid: number;
  raw: string;
  flags: string[];
}

/** Reads a folder directly from the server, as another mail client would. */
export async function readMailbox(
  servers: MailServers,
  user: MailUser,
  folder: string,
): Promise<ServerMessage[]> {
  return withClient(servers, user, async (client) => {
    await client.mailboxOpen(folder, { readOnly: true });
    if (client.mailbox && client.mailbox.exists === 0) return [];
    const messages = await client.fetchAll("1:*", { uid: true, flags: true, source: true });
    return messages.map(({ uid, flags, source }) => ({
      uid,
      raw: source?.toString("latin1") ?? "",
      flags: [...(flags ?? [])].filter((flag) => flag !== "\\Recent").sort(),
    }));
  });
}

/** Puts a message into a folder, as another mail program would. */
export async function appendMessage(
  servers: MailServers,
  user: MailUser,
  folder: string,
  raw: string | Buffer,
  flags: string[] = [],
): Promise<void> {
  await withClient(servers, user, (client) => client.append(folder, Buffer.from(raw), flags));
}

/** Lets a test act on the server as the user's other devices would. */
export async function withClient<T>(
  { host, ports }: MailServers,
  { email, password }: MailUser,
  work: (client: ImapFlow) => Promise<T>,
): Promise<T> {
  const client = new ImapFlow({
    host,
    port: ports.imap,
    secure: false,
    doSTARTTLS: false,
    auth: { user: email, pass: password },
    logger: false,
  });
  await client.connect();
  try {
    return await work(client);
  } finally {
    // Not `logout`, which fails if the server closes the connection before its answer has been read.
    client.close();
  }
}
