import { RPC_ERRORS } from "../../../common/plugins/messages";
import { OpFailure } from "../pluginBridge";
import { expel, type PluginFrame } from "./frames";

const MOST_A_SECOND = 1000;
/** Room for the largest file that a plug-in may save, 50 MB as base64, and for what it asks meanwhile. */
const MOST_UNANSWERED = 75_000_000;
/** A plug-in may misjudge the size of a file now and then. */
const MOST_REFUSED_A_MINUTE = 200_000_000;
/** Reading a field takes the window about as long as so many characters of text. */
const WEIGHT_OF_A_FIELD = 200;
/** Each may be answered with much more than it asks. */
const MOST_CALLS_AT_ONCE = 50;

interface Load {
  second: number;
  messages: number;
  minute: number;
  refused: number;
  unanswered: number;
  calls: number;
  /** Begin the calls that wait for their turn. */
  waiting: (() => void)[];
}

const loads = new WeakMap<PluginFrame, Load>();

function loadOf(frame: PluginFrame): Load {
  const known = loads.get(frame);
  if (known) return known;
  const load = { second: 0, messages: 0, minute: 0, refused: 0, unanswered: 0, calls: 0, waiting: [] };
  loads.set(frame, load);
  return load;
}

/** Counts a message, unread; whether the frame posts more than the window can read beside its own work. */
export function isFlooding(frame: PluginFrame): boolean {
  const load = loadOf(frame);
  const second = Math.floor(performance.now() / 1000);
  const minute = Math.floor(second / 60);
  if (load.second !== second) Object.assign(load, { second, messages: 0 });
  if (load.minute !== minute) Object.assign(load, { minute, refused: 0 });
  load.messages += 1;
  return load.messages > MOST_A_SECOND;
}

/** Counts a message that was read for nothing. A frame that goes on with such is taken away. */
export function refuse(frame: PluginFrame, weight: number): void {
  const load = loadOf(frame);
  load.refused += weight;
  if (load.refused > MOST_REFUSED_A_MINUTE) expel(frame, "flood");
}

/** Passes a message on, unless the frame has too much under way already. */
export async function withinLimit<Result>(
  frame: PluginFrame,
  message: unknown,
  passOn: () => Promise<Result>,
): Promise<Result> {
  const load = loadOf(frame);
  const weight = weightOf(message);
  if (load.unanswered + weight > MOST_UNANSWERED) {
    refuse(frame, weight);
    throw new OpFailure(RPC_ERRORS.NOT_AVAILABLE, "too large, or too much at once");
  }
  load.unanswered += weight;
  try {
    return await passOn();
  } finally {
    load.unanswered -= weight;
  }
}

/** Makes a call as soon as few enough of the frame's others are under way. */
export async function inTurn<Result>(frame: PluginFrame, call: () => Promise<Result>): Promise<Result> {
  const load = loadOf(frame);
  if (load.calls < MOST_CALLS_AT_ONCE) load.calls += 1;
  else await new Promise<void>((begin) => load.waiting.push(begin));
  try {
    if (!frame.element.isConnected) throw new OpFailure(RPC_ERRORS.NOT_AVAILABLE, "The page is gone");
    return await call();
  } finally {
    const next = load.waiting.shift();
    if (next) next();
    else load.calls -= 1;
  }
}

/**
 * About the characters that a message takes as text. What it holds twice counts twice: a few objects that hold each
 * other many times over would fill the memory.
 */
export function weightOf(message: unknown): number {
  const waiting = [message];
  let weight = 0;
  while (waiting.length > 0 && weight <= MOST_UNANSWERED) {
    const value = waiting.pop();
    weight += WEIGHT_OF_A_FIELD;
    if (typeof value === "string") weight += value.length;
    if (typeof value !== "object" || value === null) continue;
    // Bytes in a place for text are passed on as fields, too. An array can be long without holding anything.
    const length = ArrayBuffer.isView(value) ? value.byteLength : Array.isArray(value) ? value.length : 0;
    const least = weight + length * WEIGHT_OF_A_FIELD;
    if (least > MOST_UNANSWERED) return least;
    for (const [name, item] of Object.entries(value)) {
      weight += name.length;
      waiting.push(item);
    }
  }
  return weight;
}
