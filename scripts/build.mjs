import { ensurePackages } from "./lib/install.mjs";

await ensurePackages();
const { buildWhenOld } = await import("./lib/build.mjs");
await buildWhenOld();
