import { ensurePackages } from "./lib/install.mjs";

ensurePackages();
const { buildWhenOld } = await import("./lib/build.mjs");
await buildWhenOld();
