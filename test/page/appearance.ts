import type { Locator, Page } from "playwright-core";
import { PNG } from "pngjs";

/** The visible appearance of a document, measured from its layout and its pixels. */
export interface Appearance {
  words: string[];
  /** Words that run over more than one line. */
  broken: string[];
  /** Words with too little contrast against their background. */
  faint: string[];
  /** The size of each visible picture, such as "48x48". */
  pictures: string[];
  scrollsSideways: boolean;
}

interface Word {
  text: string;
  isBroken: boolean;
  box: { x: number; y: number; width: number; height: number };
}

const MIN_CONTRAST = 2;

/** Runs in the page, which is why it is a string: the tests are compiled without the DOM's types. */
const MEASURE = String.raw`(body) => {
  const doc = body.ownerDocument;
  const isAt = (element, { x, y, width, height }) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    doc.elementsFromPoint(x + width / 2, y + height / 2).includes(element);
  const words = [];
  const texts = doc.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const node = texts.currentNode;
    for (const { 0: text, index } of node.data.matchAll(/[\p{L}\p{N}][\p{L}\p{N}.,]*/gu)) {
      const range = doc.createRange();
      range.setStart(node, index);
      range.setEnd(node, index + text.length);
      const [box, ...more] = [...range.getClientRects()].filter(({ width }) => width > 0);
      if (!box || box.height < 4 || !isAt(node.parentElement, box)) continue;
      const isBroken = more.some(({ y }) => y > box.y + 2);
      const last = words.at(-1);
      const isGlued = last && Math.abs(last.end - box.x) < 0.5 && Math.abs(last.box.bottom - box.bottom) < 5;
      if (isGlued) Object.assign(last, { text: last.text + text, end: box.right });
      else words.push({ text, box: box.toJSON(), end: box.right, isBroken });
    }
  }
  const pictures = [...doc.images]
    .filter((picture) => picture.checkVisibility())
    .map(({ width, height }) => width + "x" + height);
  const { scrollWidth, clientWidth } = doc.documentElement;
  return { words, pictures, scrollsSideways: scrollWidth > clientWidth };
}`;

/** `screenshot` shows the document from its top left corner. */
export async function appearanceOf(body: Locator, screenshot: Buffer): Promise<Appearance> {
  const { words, ...rest } = await body.evaluate<
    Pick<Appearance, "pictures" | "scrollsSideways"> & { words: Word[] },
    string
  >((element, source) => new Function(`return ${source}`)()(element), MEASURE);
  const pixels = PNG.sync.read(screenshot);
  const textsOf = (some: Word[]) => some.map(({ text }) => text);
  return {
    ...rest,
    words: textsOf(words),
    broken: textsOf(words.filter(({ isBroken }) => isBroken)),
    faint: textsOf(words.filter(({ box }) => contrastIn(pixels, box) < MIN_CONTRAST)),
  };
}

/** The contrast between the lightest and the darkest pixel, with an approximate gamma. */
function contrastIn({ data, width }: PNG, box: Word["box"]): number {
  const luminances: number[] = [];
  for (let y = Math.ceil(box.y + box.height / 4); y < box.y + box.height * 0.8; y++) {
    for (let x = Math.ceil(box.x); x < box.x + box.width - 1; x++) {
      const channel = (at: number) => (data[(y * width + x) * 4 + at]! / 255) ** 2.2;
      luminances.push(0.21 * channel(0) + 0.72 * channel(1) + 0.07 * channel(2));
    }
  }
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05);
}

/** Answers requests such as `https://pictures.test/48x48-003366.png` with a picture of that size and colour. */
export async function servePictures(page: Page): Promise<void> {
  await page.route("https://pictures.test/*", (route) => {
    const [, width, height, colour] = /(\d+)x(\d+)-(\w{6})/.exec(route.request().url())!;
    const png = new PNG({ width: Number(width), height: Number(height) });
    png.data.fill(Buffer.from(`${colour}ff`, "hex"));
    return route.fulfill({ contentType: "image/png", body: PNG.sync.write(png) });
  });
}
