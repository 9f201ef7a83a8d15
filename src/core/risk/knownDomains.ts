import { isOneLetterOff, skeleton } from "./lookalike";

function split(domain: string): [label: string, suffix: string] {
  const dot = domain.indexOf(".");
  return dot < 0 ? [domain, ""] : [domain.slice(0, dot), domain.slice(dot)];
}

const skeletonKey = (domain: string) => `reads ${skeleton(domain)}`;
const lengthKey = (length: number, suffix: string) => `${length} letters, ${suffix}`;

function groupKeys(domain: string): string[] {
  const [label, suffix] = split(domain);
  return [skeletonKey(domain), lengthKey(label.length, suffix)];
}

/** The domains of the people the user knows, indexed to find the one that another domain imitates. */
export class KnownDomains {
  /** For each domain, how many people have an address there and the order in which it was added. */
  private readonly entries = new Map<string, { people: number; place: number }>();
  private readonly groups = new Map<string, Set<string>>();
  private lastPlace = 0;

  has(domain: string): boolean {
    return this.entries.has(domain);
  }

  add(domain: string): void {
    const entry = this.entries.get(domain);
    if (entry) {
      entry.people++;
      return;
    }
    this.entries.set(domain, { people: 1, place: ++this.lastPlace });
    for (const name of groupKeys(domain)) {
      const group = this.groups.get(name);
      if (group) group.add(domain);
      else this.groups.set(name, new Set([domain]));
    }
  }

  /** Undoes one `add`. */
  remove(domain: string): void {
    const entry = this.entries.get(domain);
    if (!entry || --entry.people > 0) return;
    this.entries.delete(domain);
    for (const name of groupKeys(domain)) this.groups.get(name)?.delete(domain);
  }

  /** The first known domain that looks like the given one, or differs from it by one letter. */
  imitatedBy(domain: string): string | undefined {
    const [label, suffix] = split(domain);
    const lengths = [label.length - 1, label.length, label.length + 1];
    const similar = lengths.flatMap((length) => [...(this.groups.get(lengthKey(length, suffix)) ?? [])]);
    const place = (known: string) => this.entries.get(known)?.place ?? 0;
    return [
      ...(this.groups.get(skeletonKey(domain)) ?? []),
      ...similar.filter((known) => isOneLetterOff(split(known)[0], label)),
    ].sort((a, b) => place(a) - place(b))[0];
  }
}
