import { CodedError } from "../../common/codedError";
import { errorFields, errorText } from "../../common/errors";
import type { SyncStatus } from "../../common/records/sync";
import { technicalWords } from "./technicalWords";

const CODE = /^[\w-]{1,40}$/;
const ERROR_TYPE = /^\w{0,40}(?:Error|Exception)$/;
const FRAME = /^\s+at (?:(?:async |new )?([\w$.<>#]+) .*?)?[^\s()]*?([\w.-]+\.[cm]?[jt]sx?:\d+:\d+)\)?$/;
const STACK_FRAMES_MAX = 6;
const FRAME_LENGTH_MAX = 400;

/**
 * Describes a failure for the log and for reports. Error messages name folders, files and people, so they are
 * never copied: a failure is described by its code, or else by the technical words in its message.
 */
export function failureNote(failure: unknown): string {
  const { code, responseText, responseCode } = errorFields(failure);
  const { name, stack, cause, serverResponseCode } = (failure ?? {}) as Record<string, unknown>;
  const codes = [code, serverResponseCode, responseCode, errorFields(cause).code]
    .map((each) => String(each ?? ""))
    .filter((each) => CODE.test(each));
  const message = errorText(failure);
  const description = codes.join(" ") || technicalWords(responseText || message);
  if (failure instanceof CodedError) return description;
  const type = typeof name === "string" && ERROR_TYPE.test(name) ? `${name}: ` : "";
  const calls = typeof stack === "string" ? callsIn(stack.replace(message, "")) : [];
  return [type + description, ...calls].join("\n");
}

/** The code of a sync status is only a rough class, so its text counts too. */
export function syncProblemNote({ error, code }: Pick<SyncStatus, "error" | "code">): string {
  const words = technicalWords(error ?? "");
  return code && code !== "unknown" ? `${words} (${code})` : words;
}

/** Functions and file names, without the folders that hold the program. */
function callsIn(stack: string): string[] {
  const frames = stack.split("\n").flatMap((line) => {
    const [, call, place] = (line.length <= FRAME_LENGTH_MAX && FRAME.exec(line)) || [];
    return place ? [call ? `at ${call} (${place})` : `at ${place}`] : [];
  });
  return frames.slice(0, STACK_FRAMES_MAX);
}
