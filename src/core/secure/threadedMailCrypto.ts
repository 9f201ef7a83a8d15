import { onThread } from "../threads/workThread";
import { type MailCrypto, mailCrypto } from "./mailCrypto";

/** The same operations on a thread of their own, so that a large message doesn't hold up the window. */
export const threadedMailCrypto = (script: string): MailCrypto =>
  onThread<MailCrypto>(script, Object.keys(mailCrypto) as (keyof MailCrypto)[]);
