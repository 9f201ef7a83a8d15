import { createThreadProxy } from "../workerThreads/workThread";
import type { MailCrypto } from "./mailCrypto";

/** The same operations on a thread of their own, so that a large message doesn't block the window. */
export const threadedMailCrypto = (script: string): MailCrypto => createThreadProxy<MailCrypto>(script);
