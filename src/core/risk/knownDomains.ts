import { editDistance, skeleton } from "./lookalike";

const LABEL_MIN = 6;

function split(domain: string): [label: string, suffix: string] {
  const dot = domain.indexOf(".");
  return dot < 0 ? [domain, ""] : [domain.slice(0, dot), domain.slice(dot)];
}

const readingLike = (domain: string) => `reads ${skeleton(domain)}`;
const ofLength = (length: number, suffix: string) => `${length} letters, ${suffix}`;

function groupsOf(domain: string): string[] {
  const [label, suffix] = split(domain);
  return [readingLike(domain), ofLength(label.length, suffix)];
}

/** The domains of the people the user knows, indexed to find the one that another domain imitates. */
export class KnownDomains {
  /** For each domain, how many people have an address there and the order in which it was added. */
  private readonly held = new Map<string, { people: number; place: number }>();
  private readonly groups = new Map<string, Set<string>>();
  private lastPlace = 0;

  constructor(domains: Iterable<string> = []) {
    for (const domain of domains) this.add(domain);
  }

  has(domain: string): boolean {
    return this.held.has(domain);
  }

  add(domain: string): void {
    const held = this.held.get(domain);
    if (held) {
      held.people++;
      return;
    }
    this.held.set(domain, { people: 1, place: ++this.lastPlace });
    for (const name of groupsOf(domain)) {
      const group = this.groups.get(name);
      if (group) group.add(domain);
      else this.groups.set(name, new Set([domain]));
    }
  }

  /** Undoes one `add`. */
  remove(domain: string): void {
    const held = this.held.get(domain);
    if (!held || --held.people > 0) return;
    this.held.delete(domain);
    for (const name of groupsOf(domain)) this.groups.get(name)?.delete(domain);
  }

  /** The first known domain that reads like another one, or is one letter off. */
  imitatedBy(domain: string): string | undefined {
    const [label, suffix] = split(domain);
    const found = [this.firstOf(readingLike(domain), () => true)];
    for (const length of [label.length - 1, label.length, label.length + 1]) {
      if (length < LABEL_MIN || label.length < LABEL_MIN) continue;
      found.push(
        this.firstOf(ofLength(length, suffix), (known) => editDistance(split(known)[0], label, 1) === 1),
      );
    }
    const place = (known: string) => this.held.get(known)?.place ?? 0;
    return found.filter((known) => known !== undefined).sort((a, b) => place(a) - place(b))[0];
  }

  private firstOf(group: string, fits: (domain: string) => boolean): string | undefined {
    for (const domain of this.groups.get(group) ?? []) if (fits(domain)) return domain;
    return undefined;
  }
}
