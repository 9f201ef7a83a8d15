/** A `srcset` can begin with an embedded picture and go on with others. */
const SOURCE = /(?<=[\s"'/])(srcset(?=\s*=)|(?:src|background)(?=\s*=(?!\s*["']?(?:data|cid):)))/gi;

/**
 * Renames the source attributes of all pictures that aren't embedded in the mail. It works on the raw text,
 * because a hostile mail can make two parsers disagree about where a tag begins and ends.
 */
export const blockRemotePictures = (html: string): string => html.replace(SOURCE, "data-remote-$1");
