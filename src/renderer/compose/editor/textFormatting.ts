import { type Command, Extension } from "@tiptap/core";
import { TextStyle } from "@tiptap/extension-text-style/text-style";
import { darkBackground, darkInk, FONT_ELEMENT_SIZES, normalizeHex, sizePx } from "./formats";
import { readableColours } from "./readableColours";

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    textFormatting: {
      setBackground: (colour: string) => ReturnType;
      unsetBackground: () => ReturnType;
    };
  }
}

const INLINE = new Set(["SPAN", "FONT", "A", "B", "I", "U", "S", "EM", "STRONG", "SUB", "SUP", "CODE"]);

/** Reads a value from the element or its nearest ancestor of that kind, as text has only one style mark. */
const nearest =
  (read: (element: HTMLElement) => string | null) =>
  (start: HTMLElement): string | null => {
    for (let element: HTMLElement | null = start; element; element = element.parentElement) {
      if (!INLINE.has(element.tagName)) return null;
      const value = element.tagName === "SPAN" || element.tagName === "FONT" ? read(element) : null;
      if (value) return value;
    }
    return null;
  };

/** Reads a font list from an attribute, which could otherwise inject any style into the page. */
function faceOf(element: HTMLElement): string | null {
  const face = element.getAttribute("face");
  if (!face) return null;
  const scratch = document.createElement("span");
  scratch.style.fontFamily = face;
  return scratch.style.fontFamily || null;
}

function fontSizeOf(element: HTMLElement): string | null {
  const inline = element.style.fontSize;
  const size = inline
    ? sizePx(inline)
    : element.tagName === "FONT" && FONT_ELEMENT_SIZES[element.getAttribute("size") ?? ""];
  return size ? `${size}px` : null;
}

function colourOf(element: HTMLElement): string | null {
  const attribute = element.getAttribute("color") ?? "";
  // Browsers also accept the attribute without its hash sign.
  return normalizeHex(element.style.color || attribute) ?? normalizeHex(`#${attribute}`);
}

/** An attribute of the mark, which is written as a style. */
const styleAttribute = (
  name: string,
  parseHTML: (element: HTMLElement) => string | null,
  style: (value: string) => string,
) => ({
  [name]: {
    default: null,
    parseHTML,
    renderHTML: ({ [name]: value }: Record<string, string | null>) => (value ? { style: style(value) } : {}),
  },
});

const STYLE_READERS = {
  fontFamily: (element: HTMLElement) => element.style.fontFamily || faceOf(element),
  fontSize: fontSizeOf,
  color: colourOf,
  backgroundColor: (element: HTMLElement) => normalizeHex(element.style.backgroundColor),
};
const coloursOf = (element: HTMLElement) =>
  readableColours(element, {
    color: nearest(STYLE_READERS.color)(element),
    backgroundColor: nearest(STYLE_READERS.backgroundColor)(element),
  });

function matchStyledElement(element: HTMLElement): Record<string, never> | false {
  if (!Object.values(STYLE_READERS).some((read) => read(element))) return false;
  const { color, backgroundColor } = coloursOf(element);
  const isKept =
    color ||
    backgroundColor ||
    nearest(STYLE_READERS.fontFamily)(element) ||
    nearest(STYLE_READERS.fontSize)(element);
  return isKept ? {} : false;
}

/** The mark behind fonts, sizes and colours; old mail writes it as `<font>`. */
export const TextStyleFont = TextStyle.extend({
  addOptions: () => ({ HTMLAttributes: {}, mergeNestedSpanStyles: false }),
  parseHTML: () => [
    { tag: "span[style]", consuming: false, getAttrs: matchStyledElement },
    { tag: "font", consuming: false, getAttrs: matchStyledElement },
  ],
});

/**
 * The font, size and colours that the mark holds, and the commands that set them. The `--zm47-dk-` properties hold
 * the colours that the editor shows in dark mode.
 */
export const TextFormatting = Extension.create({
  name: "textFormatting",

  addGlobalAttributes: () => [
    {
      types: ["textStyle"],
      attributes: {
        ...styleAttribute(
          "fontFamily",
          nearest(STYLE_READERS.fontFamily),
          (stack) => `font-family: ${stack}`,
        ),
        ...styleAttribute("fontSize", nearest(STYLE_READERS.fontSize), (size) => `font-size: ${size}`),
        ...styleAttribute(
          "color",
          (element) => coloursOf(element).color,
          (colour) => `color: ${colour}; --zm47-dk-fg: ${darkInk(colour)}`,
        ),
        ...styleAttribute(
          "backgroundColor",
          (element) => coloursOf(element).backgroundColor,
          (colour) => `background-color: ${colour}; --zm47-dk-bg: ${darkBackground(colour)}`,
        ),
      },
    },
  ],

  addCommands: () => ({
    setFontFamily: (stack) => setStyle({ fontFamily: stack }),
    unsetFontFamily: () => clearStyle("fontFamily"),
    setFontSize: (size) => setStyle({ fontSize: size }),
    unsetFontSize: () => clearStyle("fontSize"),
    setColor: (colour) => setStyle({ color: normalizeHex(colour) ?? colour }),
    unsetColor: () => clearStyle("color"),
    setBackground: (colour) => setStyle({ backgroundColor: normalizeHex(colour) ?? colour }),
    unsetBackground: () => clearStyle("backgroundColor"),
  }),
});

const setStyle =
  (attributes: Record<string, string>): Command =>
  ({ commands }) =>
    commands.setMark("textStyle", attributes);

const clearStyle =
  (name: string): Command =>
  ({ chain }) =>
    chain()
      .setMark("textStyle", { [name]: null })
      .removeEmptyTextStyle()
      .run();
