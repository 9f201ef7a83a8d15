import { buildWhenOld } from "./lib/build.mjs";
import { switchToOwnNode } from "./lib/runtime.mjs";

await switchToOwnNode();
await buildWhenOld();
