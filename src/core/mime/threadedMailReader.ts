import { createThreadProxy } from "../workerThreads/workThread";
import type { MailReader } from "./parse";

/** Reads mail on a thread of its own, since a large message takes a second. */
export const threadedMailReader = (script: string): MailReader =>
  createThreadProxy<{ parseRfc822: MailReader }>(script).parseRfc822;
