import { redactCrashText } from "../../core/redact/redactCrashText";

const FRAMES_MAX = 40;
const LINE_MAX = 1000;
export const NAME_MAX = 200;

export interface StackFrame {
  function: string;
  filename: string;
  lineno: number;
  colno: number;
  in_app: boolean;
}

const NAMED = /^\s*at (.*?) ?\((.*):(\d+):(\d+)\)\s*$/;
const BARE = /^\s*at (.*):(\d+):(\d+)\s*$/;

/** The calls that led to an error, the outermost first. */
export function stackFrames(stack: string): StackFrame[] {
  const frames: StackFrame[] = [];
  for (const text of stack.split(/\r?\n/)) {
    const line = text.slice(0, LINE_MAX);
    const [, name, file, lineno, colno] = NAMED.exec(line) ?? BARE.exec(line)?.toSpliced(1, 0, "") ?? [];
    if (file === undefined) continue;
    frames.push({
      function: redactCrashText(name ?? "").slice(0, NAME_MAX) || "?",
      filename: appPath(file),
      lineno: Number(lineno),
      colno: Number(colno),
      in_app: !/[\\/]node_modules[\\/]/.test(file) && !file.startsWith("node:"),
    });
    if (frames.length === FRAMES_MAX) break;
  }
  return frames.reverse();
}

/** The file's path within the program, without the folders above it. */
function appPath(file: string): string {
  if (file.startsWith("node:")) return file;
  const path = file.replaceAll("\\", "/");
  const place = /\/node_modules\/.*/.exec(path)?.[0] ?? /.*(\/(?:dist|src)\/.*)/.exec(path)?.[1];
  return `app://${place ?? path.slice(path.lastIndexOf("/")).replace(/^(?!\/)/, "/")}`;
}
