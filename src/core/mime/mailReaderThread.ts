import { serveWork } from "../workerThreads/serveWork";
import { parseRfc822 } from "./parse";

/** The script of the thread that parses mail. `threadedMailReader.ts` calls it. */
serveWork({ parseRfc822 });
