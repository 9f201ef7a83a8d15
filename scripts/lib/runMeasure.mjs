// Runs one bench or torture in a process of its own and prints its result. `measure.mjs` starts it.
import { pathToFileURL } from "node:url";

const [kind, name, bundle, ...rest] = process.argv.slice(2);
const options = Object.fromEntries(
  rest.map((text) => {
    const [key, value = "true"] = text.replace(/^--/, "").split("=");
    return [key, Number.isNaN(Number(value)) ? value : Number(value)];
  }),
);
const { run } = await import(pathToFileURL(bundle).href);
const result = await run(options);
console.log(JSON.stringify({ [kind]: name, ...result }));
process.exit(result.lost ? 1 : 0);
