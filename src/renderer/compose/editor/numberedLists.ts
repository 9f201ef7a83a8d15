import { Extension } from "@tiptap/core";

const LETTERINGS = new Map([
  ["a", "lower-alpha"],
  ["A", "upper-alpha"],
  ["i", "lower-roman"],
  ["I", "upper-roman"],
]);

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

/** The editor's lists only count upwards from their start, so a new list begins wherever the numbers jump. */
export function splitAtJumps(list: HTMLOListElement): void {
  const items = [...list.children];
  const step = list.reversed ? -1 : 1;
  let number = list.reversed && !list.hasAttribute("start") ? items.length : list.start;
  let part = list;
  let expected = list.start;
  for (const item of items) {
    if (item.localName === "li") {
      if (item.hasAttribute("value")) number = (item as HTMLLIElement).value;
      if (number !== expected) {
        if (item !== items[0])
          part = part.insertAdjacentElement("afterend", list.cloneNode() as Element) as HTMLOListElement;
        part.start = number;
      }
      expected = number + 1;
      number += step;
    }
    if (part !== list) part.append(item);
  }
}
