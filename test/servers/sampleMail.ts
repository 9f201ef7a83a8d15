import MailComposer from "nodemailer/lib/mail-composer";
import type { MailServers, MailUser } from "./mailServers";
import { withClient } from "./readMailbox";
import { forumPosts, newsletters, socialNotices } from "./samples/bulkMail";
import { codeReviews } from "./samples/codeReviews";
import { conversations } from "./samples/conversations";
import { invitations, phishing, receipts, serviceNotices } from "./samples/notices";
import { ME, type SampleMail } from "./samples/sample";

interface SampleMessage {
  raw: Buffer;
  folder: SampleMail["folder"];
  date: Date;
  flags: string[];
}

/**
 * A lived-in mailbox of Anna Berger, oldest message first: the same messages each time, with
 * dates that count back from `now`.
 */
export async function sampleMail(now = new Date()): Promise<SampleMessage[]> {
  const samples = [
    ...conversations(),
    ...newsletters(),
    ...socialNotices(),
    ...forumPosts(),
    ...codeReviews(),
    ...receipts(),
    ...serviceNotices(),
    ...phishing(),
    ...invitations(now),
  ].sort((a, b) => b.hoursAgo - a.hoursAgo);
  return Promise.all(samples.map((sample, index) => build(sample, index, now)));
}

async function build(sample: SampleMail, index: number, now: Date): Promise<SampleMessage> {
  const date = new Date(now.getTime() - sample.hoursAgo * 3_600_000);
  const composer = new MailComposer({
    messageId: `<sample-${index}@senders.example>`,
    date,
    ...sample.mail,
  });
  const flags = sample.seen ? ["\\Seen"] : [];
  if (sample.flagged) flags.push("\\Flagged");
  return { raw: await composer.compile().build(), folder: sample.folder, date, flags };
}

/** Fills a user's mailbox with the sample mail, addressed to that user. */
export async function fillMailbox(servers: MailServers, user: MailUser, now = new Date()): Promise<number> {
  const messages = await sampleMail(now);
  await withClient(servers, user, async (client) => {
    for (const { raw, folder, date, flags } of messages) {
      const own = Buffer.from(raw.toString("latin1").replaceAll(ME.address, user.email), "latin1");
      await client.append(folder, own, flags, date);
    }
  });
  return messages.length;
}
