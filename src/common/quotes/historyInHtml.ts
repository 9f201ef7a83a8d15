import type { HtmlDoc, HtmlElement } from "../html/parseHtml";
import { BLOCK, elAt, type HtmlLine, hasVisible, htmlLines } from "../html/visibleText";
import type { QuotedHistory } from "./historyInText";
import { headingAt } from "./lines";
import { findMarker, isQuoteLike, type QuoteMarker } from "./quoteMarkup";

const LEADING_CHARS_MAX = 2_000_000;
const ATTRIBUTION_ELEMENTS_MAX = 40;
const ABSORB_PASSES_MAX = 50;
const ABSORB_ELEMENTS_MAX = 20;
const WRAPPER_ELEMENTS_MAX = 50;
const RULE_ELEMENTS_MAX = 12;

interface Cut {
  start: number;
  end: number;
  isForward: boolean;
  container?: HtmlElement;
}

export function historyInHtml(doc: HtmlDoc): QuotedHistory | undefined {
  return new HtmlHistory(doc).find();
}

/** `el` is an element's index in `els`. */
class HtmlHistory {
  private readonly els: HtmlElement[];

  constructor(private readonly doc: HtmlDoc) {
    this.els = doc.els;
  }

  find(): QuotedHistory | undefined {
    const marker = findMarker(this.doc);
    const cut = this.cutFromText(marker) ?? (marker && this.cutFromMarker(marker));
    if (!cut) return undefined;
    const cutStart = this.withRuleAbove(cut.start);
    const history: QuotedHistory = {
      cutStart,
      cutEnd: cut.end,
      kind: "reply",
      quotedLines: htmlLines(this.doc, cutStart, cut.end).map((line) => line.text),
    };
    if (cut.isForward) history.kind = history.reason = "forward";
    else if (this.isInterleaved(cut)) history.kind = history.reason = "inline";
    return history;
  }

  /** The cut given by a heading in the text before the marker. */
  private cutFromText(marker: QuoteMarker | undefined): Cut | undefined {
    const end = marker ? (this.els[marker.el]?.start ?? 0) : this.doc.src.length;
    const htmlLinesBefore = htmlLines(this.doc, 0, end, LEADING_CHARS_MAX);
    const lines = htmlLinesBefore.map((line) => line.text);
    for (let i = 0; i < lines.length; i++) {
      const heading = headingAt(lines, i);
      if (!heading) continue;
      const first = htmlLinesBefore[i];
      const last = htmlLinesBefore[heading.lastLine];
      if (!first || !last || first.start < 0) return undefined;
      return this.cutAtLines(first, last, heading.kind);
    }
    return undefined;
  }

  private cutAtLines(first: HtmlLine, last: HtmlLine, kind: string): Cut {
    const inner = this.doc.toks[first.tok]?.el ?? -1;
    const block = this.blockAround(inner);
    const blockEl = this.els[block];
    const isInBlock = blockEl !== undefined && !isRoot(blockEl);
    const isFirstInBlock = isInBlock && !hasVisible(this.doc, blockEl.openEnd, first.start);
    const holder = isFirstInBlock ? this.els[this.outermostStart(block)] : undefined;
    const quote = kind === "attr" ? this.quoteAfter(last.end) : undefined;

    let end: number;
    if (quote) end = this.absorb(quote.end);
    else if (holder) end = this.sectionEnd(holder.parent, holder.end);
    else end = this.sectionEnd(isInBlock ? block : inner, last.end);
    return { start: holder?.start ?? first.start, end, isForward: kind === "forward" };
  }

  private blockAround(inner: number): number {
    let el = inner;
    while (el >= 0 && !BLOCK.has(this.els[el]?.name ?? "")) el = this.els[el]?.parent ?? -1;
    return el;
  }

  /** The `blockquote` that follows an attribution with nothing visible between. */
  private quoteAfter(pos: number): HtmlElement | undefined {
    const from = elAt(this.doc, pos);
    for (const element of this.els.slice(from, from + ATTRIBUTION_ELEMENTS_MAX)) {
      if (hasVisible(this.doc, pos, element.start)) return undefined;
      if (element.name === "blockquote") return element;
    }
    return undefined;
  }

  private cutFromMarker(marker: QuoteMarker): Cut | undefined {
    const top = this.els[this.outermost(marker.el)];
    if (!top) return undefined;
    const absorbed = this.absorb(top.end);
    if (marker.kind === "container") {
      return { start: top.start, end: absorbed, isForward: false, container: this.els[marker.el] };
    }
    const end = absorbed > top.end ? absorbed : this.sectionEnd(top.parent, top.end);
    return { start: top.start, end, isForward: false };
  }

  /** Climbs while the parent holds nothing visible before the child. */
  private outermostStart(from: number): number {
    return this.climb(from, (parent, child) => !hasVisible(this.doc, parent.openEnd, child.start));
  }

  /** Climbs while the parent holds nothing visible beside the child. */
  private outermost(from: number): number {
    return this.climb(
      from,
      (parent, child) =>
        !hasVisible(this.doc, parent.openEnd, child.start) &&
        !hasVisible(this.doc, child.end, parent.closeStart),
    );
  }

  private climb(from: number, mayClimb: (parent: HtmlElement, child: HtmlElement) => boolean): number {
    let el = from;
    for (;;) {
      const child = this.els[el];
      const parent = this.els[child?.parent ?? -1];
      if (!child || !parent || isRoot(parent) || !mayClimb(parent, child)) return el;
      el = child.parent;
    }
  }

  /** The end of the nearest enclosing element that holds more visible content after `pos`. */
  private sectionEnd(from: number, pos: number): number {
    let after = pos;
    for (let element = this.els[from]; element; element = this.els[element.parent]) {
      if (isRoot(element) || hasVisible(this.doc, after, element.closeStart)) return element.closeStart;
      after = element.end;
    }
    return this.doc.src.length;
  }

  /** Extends the history over quote blocks that follow it directly. */
  private absorb(from: number): number {
    let end = from;
    for (let pass = 0; pass < ABSORB_PASSES_MAX; pass++) {
      const next = this.quoteBlockAfter(end);
      if (!next) break;
      end = next.end;
    }
    return end;
  }

  private quoteBlockAfter(end: number): HtmlElement | undefined {
    const from = elAt(this.doc, end);
    for (let el = from; el < from + ABSORB_ELEMENTS_MAX; el++) {
      const element = this.els[el];
      if (!element || hasVisible(this.doc, end, element.start)) return undefined;
      if (element.hidden) continue;
      if (isQuoteLike(this.doc, el)) return element;
      if (BLOCK.has(element.name) && element.name !== "br" && element.name !== "hr") {
        return this.wrapsQuote(el) ? element : undefined;
      }
    }
    return undefined;
  }

  private wrapsQuote(el: number): boolean {
    const wrapper = this.els[el];
    if (!wrapper) return false;
    const inside = this.els
      .slice(el + 1, el + 1 + WRAPPER_ELEMENTS_MAX)
      .filter((inner) => inner.start < wrapper.closeStart);
    const quote = inside.find((inner) => inner.name === "blockquote");
    return (
      quote !== undefined &&
      !hasVisible(this.doc, wrapper.openEnd, quote.start) &&
      !hasVisible(this.doc, quote.end, wrapper.closeStart)
    );
  }

  /** A rule drawn directly above the history belongs to it. */
  private withRuleAbove(cutStart: number): number {
    const last = elAt(this.doc, cutStart) - 1;
    for (let el = last; el > last - RULE_ELEMENTS_MAX; el--) {
      const element = this.els[el];
      if (!element) break;
      if (element.end > cutStart) continue;
      if (hasVisible(this.doc, element.end, cutStart)) break;
      if (element.name === "hr") return element.start;
    }
    return cutStart;
  }

  /** Whether there is new text between quotes, after the history or inside its container. */
  private isInterleaved(cut: Cut): boolean {
    for (let el = elAt(this.doc, cut.end); el < this.els.length; el++) {
      if (!this.els[el]?.hidden && isQuoteLike(this.doc, el)) return true;
    }
    return (
      cut.container !== undefined &&
      cut.container.name !== "blockquote" &&
      this.hasTextAmongQuotes(cut.container)
    );
  }

  private hasTextAmongQuotes(container: HtmlElement): boolean {
    let previousEnd = -1;
    for (let el = elAt(this.doc, container.openEnd); el < this.els.length; el++) {
      const element = this.els[el];
      if (!element || element.start >= container.closeStart) break;
      if (element.name !== "blockquote" || element.start < previousEnd) continue;
      if (previousEnd >= 0 && hasVisible(this.doc, previousEnd, element.start)) return true;
      previousEnd = element.end;
    }
    return previousEnd >= 0 && hasVisible(this.doc, previousEnd, container.closeStart);
  }
}

function isRoot(element: HtmlElement): boolean {
  return element.name === "body" || element.name === "html";
}
