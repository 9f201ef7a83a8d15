import { defineConfig, type Plugin } from "vite";
import { readIcon } from "./src/desktop/linux/readIcon.mjs";

/** Builds pictures in as pixels. */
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

export default defineConfig({
  publicDir: false,
  plugins: [pixels],
  // Read from its many files it would add 50 ms to every start.
  ssr: { noExternal: ["zod"] },
  build: {
    ssr: true,
    outDir: "dist/core",
    emptyOutDir: true,
    target: "node24",
    sourcemap: true,
    rollupOptions: {
      // The program is built without it, too.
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
        // Node reads every map at each start; the sources themselves lie in `src`.
        sourcemapExcludeSources: true,
      },
    },
  },
});
