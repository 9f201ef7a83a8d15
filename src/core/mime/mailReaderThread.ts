import { serveWork } from "../workerThreads/serveWork";
import { parseRfc822 } from "./parse";

serveWork({ parseRfc822 });
