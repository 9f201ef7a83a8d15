// node test/page/pictures.mjs OUT-FOLDER [start of a name …] takes pictures of the page over a made-up mailbox.
import { fileURLToPath } from "node:url";
import { switchToOwnNode } from "../../scripts/lib/runtime.mjs";

await switchToOwnNode();
const { runnerImport } = await import("vite");
await runnerImport(fileURLToPath(new URL("./picture.ts", import.meta.url)));
process.exit(0);
