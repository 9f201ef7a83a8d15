import { ensureBuilt } from "./lib/build.mjs";
import { switchToOwnNode } from "./lib/runtime.mjs";

await switchToOwnNode();
await ensureBuilt();
