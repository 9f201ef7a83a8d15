import { editDistance, skeleton } from "./lookalike";

const LABEL_MIN = 6;

function split(domain: string): [label: string, suffix: string] {
  const dot = domain.indexOf(".");
  return dot < 0 ? [domain, ""] : [domain.slice(0, dot), domain.slice(dot)];
}

/** The domains of the people the user knows, arranged to find the one that another imitates. */
class DomainIndex {
  private readonly domains: string[];
  private readonly bySkeleton = new Map<string, number>();
  private readonly byShape = new Map<string, number[]>();

  constructor(domains: Iterable<string>) {
    this.domains = [...domains];
    for (const [i, domain] of this.domains.entries()) {
      const read = skeleton(domain);
      if (!this.bySkeleton.has(read)) this.bySkeleton.set(read, i);
      const [label, suffix] = split(domain);
      const shape = `${label.length}${suffix}`;
      const alike = this.byShape.get(shape);
      if (alike) alike.push(i);
      else this.byShape.set(shape, [i]);
    }
  }

  /** The first known domain that reads like another one, or is one letter off. */
  imitatedBy(domain: string): string | undefined {
    const [label, suffix] = split(domain);
    const found = [this.bySkeleton.get(skeleton(domain))];
    for (const length of [label.length - 1, label.length, label.length + 1]) {
      if (length < LABEL_MIN || label.length < LABEL_MIN) continue;
      const near = this.byShape.get(`${length}${suffix}`) ?? [];
      found.push(near.find((i) => editDistance(split(this.domains[i] ?? "")[0], label, 1) === 1));
    }
    const first = Math.min(...found.filter((i) => i !== undefined));
    return this.domains[first];
  }
}

const indexes = new WeakMap<ReadonlySet<string>, DomainIndex>();

/** The known domain that a foreign one imitates. A set of known domains is never changed once it was asked. */
export function imitatedDomain(domain: string, known: ReadonlySet<string>): string | undefined {
  let index = indexes.get(known);
  if (!index) {
    index = new DomainIndex(known);
    indexes.set(known, index);
  }
  return index.imitatedBy(domain);
}
