import { ensureBuilt } from "./lib/build.mjs";
import { root } from "./lib/install.mjs";
import { switchToOwnNode } from "./lib/runtime.mjs";

// The desktop starts the program in the user's home folder, but the build reads the sources from here.
process.chdir(root);
await switchToOwnNode();
await ensureBuilt();
