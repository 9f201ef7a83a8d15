// Plain JavaScript, since the start script adds the program to the desktop's menu before anything is built.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/**
 * Writes a file with which the desktop starts the program.
 * @param {string} file
 * @param {string} name
 * @param {readonly string[]} command
 * @param {string[]} further Lines for the entry.
 */
export function writeDesktopEntry(file, name, command, further = []) {
  mkdirSync(dirname(file), { recursive: true });
  const exec = `Exec=${command.map(quoted).join(" ")}`;
  const lines = ["[Desktop Entry]", "Type=Application", `Name=${name}`, exec, ...further];
  writeFileSync(file, `${lines.join("\n")}\n`);
}

/**
 * Quotes an argument as desktop entries require: first for the command line, then for the file.
 * @param {string} argument
 */
function quoted(argument) {
  const inQuotes = argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${inQuotes.replaceAll("\\", "\\\\")}"`;
}
