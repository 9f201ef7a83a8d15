import { exposeToMainThread } from "../workerThreads/exposeToMainThread";
import { oneAtATime } from "../workerThreads/oneAtATime";
import { parseRfc822 } from "./parse";

/** The script of the thread that parses mail. `threadedMailReader.ts` calls it. */
exposeToMainThread(oneAtATime({ parseRfc822 }));
