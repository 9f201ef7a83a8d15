import { defineConfig } from "vite";

export default defineConfig({
  publicDir: false,
  // Read from its many files it would add 50 ms to every start.
  ssr: { noExternal: ["zod"] },
  build: {
    ssr: true,
    outDir: "dist/core",
    emptyOutDir: true,
    target: "node20",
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
