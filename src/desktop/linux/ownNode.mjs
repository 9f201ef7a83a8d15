// Plain JavaScript, since the scripts need it before anything is built.
import { join } from "node:path";

/**
 * The Node that the program in `folder` runs on. It is one of the program's packages, so a system upgrade can't change it.
 * @param {string} folder
 */
export const nodeOf = (folder) => join(folder, "node_modules", `node-linux-${process.arch}`, "bin", "node");
