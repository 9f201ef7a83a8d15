import { defineConfig, type Plugin } from "vite";
import { readIcon } from "./src/desktop/linux/readIcon.mjs";

/** Inlines pictures as decoded pixels. */
const pixels: Plugin = {
  name: "pixels",
  enforce: "pre",
  load(id) {
    const [path, query] = id.split("?");
    if (query !== "pixels") return null;
    const { width, height, argb } = readIcon(path!);
    const bytes = `Buffer.from("${argb.toString("base64")}", "base64")`;
    return `export default { width: ${width}, height: ${height}, argb: ${bytes} };`;
  },
};

const DATABASE = "better-sqlite3-multiple-ciphers";

export default defineConfig({
  publicDir: false,
  plugins: [pixels],
  // Loading its many files separately would add 50 ms to every start.
  ssr: { noExternal: ["zod"] },
  build: {
    ssr: true,
    outDir: "dist/core",
    emptyOutDir: true,
    target: "node24",
    sourcemap: true,
    rollupOptions: {
      // The program must also build when this package isn't installed.
      external: ["node-llama-cpp"],
      input: {
        start: "src/main/start.ts",
        checkpointThread: "src/core/store/checkpointThread.ts",
        mailCryptoThread: "src/core/secure/mailCryptoThread.ts",
        mailReaderThread: "src/core/mime/mailReaderThread.ts",
        llmWorker: "src/services/ai/local/worker/llmWorker.ts",
        spellingThread: "src/desktop/linux/spellingThread.ts",
      },
      output: {
        entryFileNames: "[name].mjs",
        // The package's general entry takes 80 ms to find out which machine it is on.
        paths: { [DATABASE]: `${DATABASE}/linux-${process.arch}` },
        // Node reads every map at each start, and the sources are in `src` anyway.
        sourcemapExcludeSources: true,
      },
    },
  },
});
