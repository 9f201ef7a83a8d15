/** Marks that shortcuts use, by their place on a US keyboard, without and with Shift. */
const MARKS: Record<string, [plain: string, shifted: string]> = {
  Digit1: ["1", "!"],
  Digit3: ["3", "#"],
  Slash: ["/", "?"],
  Quote: ["'", '"'],
};

const OTHER_SCRIPT = /^[^\p{ASCII}\p{Script=Latin}]$/u;

/** Shift+1 writes "+" on Thai keyboards, where it stands for "!", and on Swiss ones, which have a "!" of their own. */
let isSwiss = false;
const { keyboard } = navigator as { keyboard?: { getLayoutMap(): Promise<Map<string, string>> } };
void keyboard?.getLayoutMap().then((layout) => (isSwiss = layout.get("KeyY") === "z"));

/** The key that a shortcut means: where a layout writes another script, such as Thai, its place on the keyboard counts. */
export function pressedKey({
  key,
  code,
  shiftKey,
}: Pick<KeyboardEvent, "key" | "code" | "shiftKey">): string {
  const isThaiPlus = key === "+" && code === "Digit1" && shiftKey && !isSwiss;
  if (!OTHER_SCRIPT.test(key) && !isThaiPlus) return key;
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  if (letter) return shiftKey ? letter : letter.toLowerCase();
  return MARKS[code]?.[shiftKey ? 1 : 0] ?? key;
}
