import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build, preview } from "vite";

const PAGE_BRIDGE = fileURLToPath(new URL("./pageBridge.ts", import.meta.url));

/** Builds the page over the fake core and serves it on loopback. */
export async function servePage(): Promise<{ url: string; close: () => Promise<void> }> {
  const outDir = await mkdtemp(path.join(tmpdir(), "nuvelo-page-"));
  const withFakeCore = {
    name: "fake-core",
    enforce: "pre" as const,
    resolveId: (id: string) => (id.endsWith("/bridge/page") ? PAGE_BRIDGE : null),
  };
  await build({
    logLevel: "warn",
    plugins: [withFakeCore],
    build: { outDir, emptyOutDir: true, minify: false },
  });
  const server = await preview({
    logLevel: "warn",
    build: { outDir },
    preview: { host: "127.0.0.1", port: 0, strictPort: false },
  });
  const address = server.httpServer.address();
  if (address === null || typeof address === "string") throw new Error("the page server has no port");
  return {
    url: `http://127.0.0.1:${address.port}/`,
    async close() {
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}
