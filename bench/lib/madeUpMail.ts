import type { Account, Folder } from "../../src/common/records/accounts";
import type { EmailAddress, MessageEnvelope } from "../../src/common/records/messages";
import { randomFrom } from "../../test/fixtures/random";
import { aFolder, anAccount, anEnvelope } from "../../test/fixtures/records";

/** Made-up mail, the same in every run: a few words are in every mail, most words in very few, as in real texts. */

const WORDS = 30_000;
const PEOPLE = 50_000;

const SYLLABLES = "ba ce di fo gu ha je ki lo mu na pe ri so tu va we xi yo zu an el in or us".split(" ");

/** Word number n: short for common words, longer for rare ones. */
export function word(n: number): string {
  let text = "";
  for (let rest = n + 25; rest > 0; rest = Math.floor(rest / 25)) text += SYLLABLES[rest % 25];
  return text;
}

function sentence(random: () => number, length: number): string {
  return Array.from({ length }, () => word(Math.floor(WORDS ** random()))).join(" ");
}

export function person(n: number): EmailAddress {
  const [first, last] = [word(n % 997), word(1000 + n)];
  return { name: `${first} ${last}`, email: `${first}.${last}@${word(n % 3001)}.example` };
}

export const MADE_UP_ACCOUNTS: Account[] = ["home", "work", "club"].map((id) => anAccount(id));

/** Half of the mail is outside the inboxes, as it is for users who file their mail. */
export const MADE_UP_FOLDERS: Folder[] = MADE_UP_ACCOUNTS.flatMap(({ id }) => [
  aFolder(id, "inbox"),
  aFolder(id, "archive"),
  aFolder(id, "sent"),
  aFolder(id, "trash"),
]);
const SHARES = [0.25, 0.65, 0.08, 0.02];

export interface MadeUpMail {
  envelope: MessageEnvelope;
  text: string;
}

/** Scattered like real Message-IDs, which is what makes them expensive to store. */
const messageId = (n: number) => `${(Math.imul(n + 1, 2654435761) >>> 0).toString(36)}.${n}@example.net`;

export function madeUpMail(n: number): MadeUpMail {
  const random = randomFrom(n + 1);
  const account = n % MADE_UP_ACCOUNTS.length;
  let share = random();
  const place = SHARES.findIndex((part) => (share -= part) < 0);
  const folder = MADE_UP_FOLDERS[account * SHARES.length + Math.max(place, 0)] as Folder;
  const envelope = anEnvelope(folder, n + 1, {
    messageId: messageId(n),
    threadId: messageId(n - (n % 3)),
    subject: sentence(random, 3 + Math.floor(random() * 6)),
    from: person(Math.floor(PEOPLE ** random())),
    flags: { seen: random() < 0.9 },
    categoryHints: { headers: random() < 0.4 ? { "list-unsubscribe": "<https://list.example/off>" } : {} },
  });
  return { envelope, text: sentence(random, 30 + Math.floor(random() * 200)) };
}

export const asRfc822 = ({ envelope, text }: MadeUpMail): string =>
  [
    `Message-ID: <${envelope.messageId}>`,
    `Date: ${new Date(envelope.date).toUTCString()}`,
    `From: ${envelope.from?.name} <${envelope.from?.email}>`,
    `To: <${envelope.to[0]?.email}>`,
    `Subject: ${envelope.subject}`,
    "Content-Type: text/plain; charset=utf-8",
    "",
    text.replace(/(.{60,70}) /g, "$1\n"),
    "",
  ].join("\n");
