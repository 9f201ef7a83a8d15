import DOMPurify, { type Config } from "dompurify";
import { isCssTooDeep } from "./heavyStyles";
import { limitNesting } from "./nesting";
import { backgroundsToStyles } from "./pictures";

const words = (text: string) => text.trim().split(/\s+/);

const CLEANING: Config = {
  ALLOWED_TAGS: words(`
    a abbr b bdi bdo blockquote br caption center cite code col colgroup dd del details dfn div dl dt em
    figcaption figure font h1 h2 h3 h4 h5 h6 hr i img ins kbd li mark ol p pre q s samp small span strike
    strong sub summary sup table tbody td tfoot th thead time tr tt u ul var wbr style
    address article aside big body footer header main nav nobr rp rt ruby section`),
  // `data-zm47-pixel` marks the tracking pixel that the app adds to a letter.
  ALLOWED_ATTR: words(`
    href src alt title width height align valign bgcolor color border cellpadding cellspacing colspan rowspan
    dir lang style class id name target data-remote-src data-zm47-pixel face size
    background bordercolor clear frame hidden hspace link noshade nowrap open reversed rules span start text type
    value vspace`),
  // `backgroundsToStyles` checks this address and removes the attribute.
  ADD_URI_SAFE_ATTR: ["background"],
  FORBID_TAGS: words(`
    script iframe object embed form input button textarea select link meta base svg math`),
  // The last three have a meaning in the editor, where text copied from a mail may be pasted, or in quoted mail.
  FORBID_ATTR: words(`
    onerror onload onclick onmouseover formaction srcset ping data-pm-slice data-zm47-signature data-zm47-quoted`),
  ALLOW_DATA_ATTR: true,
  // Keeps the style elements in a mail's head, where most newsletters have their design.
  FORCE_BODY: true,
  RETURN_DOM: true,
};

/** A frameset page has no body to clean. Its fallback content is treated like any other text. */
const FRAMES = /(<\/?)(?:frameset|noframes)\b/gi;

/** An unclosed style element matches to the end, so that no text is searched twice. */
const STYLE_ELEMENT = /(<style\b[^<>]*>)([\s\S]*?)(<\/style|$)/gi;

/**
 * Old mail programs wrap their styles in HTML comment marks, and templates mention tags in their CSS comments. The
 * cleaner would drop the whole style sheet for either.
 */
const withoutMarkup = (css: string) =>
  css.replace(/<!--|-->/g, "").replace(/\/\*[\s\S]*?(?:\*\/|$)/g, (comment) => comment.replaceAll("<", " "));

/**
 * Sanitises a mail's HTML: no scripts, forms or embedded objects. Returns the root of a separate document
 * that loads nothing; its body keeps the attributes of the mail's body.
 */
export function sanitize(html: string): HTMLElement {
  const bare = limitNesting(html.replace(FRAMES, "$1div")).replace(
    STYLE_ELEMENT,
    (_, open: string, css: string, close: string) =>
      open + (isCssTooDeep(css) ? "" : withoutMarkup(css)) + close,
  );
  const body = DOMPurify.sanitize(bare, CLEANING) as unknown as HTMLElement;
  const root = body.ownerDocument.documentElement;
  // The cleaner sometimes detaches the body.
  root.replaceChildren(body);
  backgroundsToStyles(root);
  return root;
}
