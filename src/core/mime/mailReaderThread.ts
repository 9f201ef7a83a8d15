import { exposeToMainThread } from "../workerThreads/exposeToMainThread";
import { parseRfc822 } from "./parse";

/** The script of the thread that parses mail. `threadedMailReader.ts` calls it. */
exposeToMainThread({ parseRfc822 });
