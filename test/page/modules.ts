import path from "node:path";
import { build, type Rolldown } from "vite";

/** A script that gives a blank page the functions of some of the program's modules, as the global `modules`. */
export async function bundleModules(files: readonly string[]): Promise<string> {
  const ENTRY = "virtual:modules";
  const source = files.map((file) => `export * from ${JSON.stringify(path.resolve(file))};`).join("\n");
  const output = (await build({
    configFile: false,
    logLevel: "warn",
    define: { "process.env.NODE_ENV": '"production"' },
    plugins: [
      {
        name: "entry",
        resolveId: (id) => (id.endsWith(ENTRY) ? ENTRY : null),
        load: (id) => (id === ENTRY ? source : null),
      },
    ],
    build: { write: false, minify: false, lib: { entry: ENTRY, formats: ["iife"], name: "modules" } },
  })) as Rolldown.RolldownOutput[];
  return output[0]!.output[0].code;
}
