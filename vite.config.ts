import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  base: "/",
  plugins: [react(), tailwindcss()],
  build: { outDir: "../../dist/page", emptyOutDir: true, target: "es2023", chunkSizeWarningLimit: 4000 },
});
