import { escapeHtml } from "../escapeHtml";
import { trackingBases, withoutTrailingSlashes } from "../hosts";
import { mapStartTags } from "../html/parseHtml";
import { decodeCharacterReferences } from "../html/readableText";

/** The marks of one recipient's copy: which service they lead to and what is marked. */
interface TrackingMarks {
  serviceBase: string;
  token: string;
  pixel: boolean;
  links: boolean;
}

/** Matches the attributes of a start tag up to a given one; a ">" inside quotes does not end the tag. */
const ATTRIBUTES = `(?:[^>"']|"[^"]*"|'[^']*')*`;
const LINK = new RegExp(
  `^(<a${ATTRIBUTES}?\\bhref\\s*=\\s*)(?:"(https?://[^"']*)"|'(https?://[^"']*)')`,
  "i",
);
const IMAGE_SOURCE = /\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)')/i;
/** Earlier versions wrote "zm47" for "nuvelo". Mail with their marks is still quoted, so this name stays. */
const PIXEL_MARK = /\sdata-zm47-pixel\s*=\s*["']1["']/i;
const LINK_MARK = /(["'])(https?:\/\/[^"']*\/l\/[\w-]+\?u=)([^"']*)\1/gi;
const BODY_END = /<\/body>/i;

const startsWithIgnoringCase = (text: string, start: string) =>
  text.slice(0, start.length).toLowerCase() === start.toLowerCase();

export function injectTracking(html: string, marks: TrackingMarks): string {
  const linked = marks.links ? rewriteLinks(html, marks) : html;
  return marks.pixel ? addPixel(linked, marks) : linked;
}

function rewriteLinks(html: string, { serviceBase, token }: TrackingMarks): string {
  const bases = trackingBases(serviceBase);
  const markLink = (whole: string, start: string, doubleQuoted?: string, singleQuoted?: string) => {
    const href = doubleQuoted ?? singleQuoted ?? "";
    const isOwnLink = bases.some((base) => href.startsWith(base));
    if (isOwnLink || /unsubscribe/i.test(href)) return whole;
    // In HTML, the "&" of a link can be written as "&amp;".
    const target = encodeURIComponent(decodeCharacterReferences(href).replace(/\p{Surrogate}/gu, "\uFFFD"));
    const quote = doubleQuoted === undefined ? "'" : '"';
    // A target may hold apostrophes, which would end a value in single quotes.
    const trackedUrl = `${withoutTrailingSlashes(serviceBase)}/l/${token}?u=${target.replaceAll("'", "%27")}`;
    return `${start}${quote}${trackedUrl}${quote}`;
  };
  return mapStartTags(html, "a", (tag) => tag.replace(LINK, markLink));
}

function addPixel(html: string, { serviceBase, token }: TrackingMarks): string {
  const pixel =
    `<img src="${withoutTrailingSlashes(serviceBase)}/p/${token}.gif" width="1" height="1" alt="" ` +
    `data-zm47-pixel="1" style="display:block;width:1px;height:1px;border:0;overflow:hidden">`;
  return BODY_END.test(html) ? html.replace(BODY_END, () => `${pixel}</body>`) : html + pixel;
}

/** Removes all our marks, whichever service they lead to: quoted mail must not report to its first sender. */
export const stripTracking = (html: string, serviceBase: string): string =>
  replaceMarks(html, serviceBase, () => "");

/**
 * The same, but each pixel leaves a picture that can't be loaded. A mail's style sheets can tell whether there is one, and
 * the composer has to see the mail as its reader did. It removes the pictures then.
 */
export const disarmTracking = (html: string, serviceBase: string): string =>
  replaceMarks(html, serviceBase, (pixel) =>
    pixel.replace(IMAGE_SOURCE, ' data-zm47-pixel="1" src="https://pixel.invalid/"'),
  );

function replaceMarks(html: string, serviceBase: string, replacePixel: (pixel: string) => string): string {
  const bases = trackingBases(serviceBase);
  const isPixel = (image: string) => {
    const [, doubleQuoted, singleQuoted] = IMAGE_SOURCE.exec(image) ?? [];
    const source = doubleQuoted ?? singleQuoted ?? "";
    return PIXEL_MARK.test(image) || bases.some((base) => startsWithIgnoringCase(source, `${base}/p/`));
  };
  const withoutPixels = mapStartTags(html, "img", (image) => (isPixel(image) ? replacePixel(image) : image));
  return withoutPixels.replace(LINK_MARK, (whole, quote: string, address: string, encoded: string) => {
    const isOurs = bases.some(
      (base) =>
        startsWithIgnoringCase(address, `${base}/l/`) && !address.slice(base.length + 3).includes("/"),
    );
    return isOurs ? `${quote}${originalTarget(encoded)}${quote}` : whole;
  });
}

/** The link behind a mark. All other characters stay encoded, so that they can't break out of the attribute. */
function originalTarget(encoded: string): string {
  try {
    const target = decodeCharacterReferences(decodeURIComponent(encoded));
    return /^https?:\/\//i.test(target) ? escapeHtml(target) : encoded;
  } catch {
    return encoded;
  }
}
