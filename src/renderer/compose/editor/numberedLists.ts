import { Extension } from "@tiptap/core";

const LETTERINGS = new Map([
  ["a", "lower-alpha"],
  ["A", "upper-alpha"],
  ["i", "lower-roman"],
  ["I", "upper-roman"],
]);

const NUMERALS = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

function roman(number: number): string {
  const [numeral, value] = NUMERALS.find(([, least]) => number >= least) ?? [];
  return value ? numeral + roman(number - value) : "";
}

const letters = (number: number): string =>
  number > 0 ? letters(Math.floor((number - 1) / 26)) + String.fromCharCode(97 + ((number - 1) % 26)) : "";

/** The marker of the item at a position, such as "7. " or "g. ". */
export function itemMarker({ start, type }: HTMLOListElement, position: number): string {
  const number = start + position;
  if (!LETTERINGS.has(type) || number < 1 || number > 3999) return `${number}. `;
  const marker = type.toLowerCase() === "a" ? letters(number) : roman(number);
  return `${type === type.toLowerCase() ? marker : marker.toUpperCase()}. `;
}

/** Shows a list's letters or Roman numerals in the editor, whose style sheet overrides the `type` attribute. */
export const ListLettering = Extension.create({
  name: "listLettering",
  addGlobalAttributes: () => [
    {
      types: ["orderedList"],
      attributes: {
        lettering: {
          default: null,
          parseHTML: () => null,
          renderHTML: ({ type }) =>
            LETTERINGS.has(type) ? { style: `list-style-type: ${LETTERINGS.get(type)}` } : {},
        },
      },
    },
  ],
});

function insertEmptyCopyAfter(list: HTMLOListElement): HTMLOListElement {
  const copy = list.cloneNode() as HTMLOListElement;
  list.after(copy);
  return copy;
}

/** The editor's lists only count upwards from their start, so a new list begins wherever the numbers jump. */
export function splitWhereNumbersJump(list: HTMLOListElement): void {
  const items = [...list.children];
  const step = list.reversed ? -1 : 1;
  let number = list.reversed && !list.hasAttribute("start") ? items.length : list.start;
  let part = list;
  let expected = list.start;
  for (const item of items) {
    if (item.localName === "li") {
      if (item.hasAttribute("value")) number = (item as HTMLLIElement).value;
      if (number !== expected) {
        if (item !== items[0]) part = insertEmptyCopyAfter(part);
        part.start = number;
      }
      expected = number + 1;
      number += step;
    }
    if (part !== list) part.append(item);
  }
}
