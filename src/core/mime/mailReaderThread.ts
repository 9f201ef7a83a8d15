import { serveWork } from "../threads/serveWork";
import { parseRfc822 } from "./parse";

serveWork({ parseRfc822 });
