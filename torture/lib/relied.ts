/**
 * Tracks the state that the user may rely on: each thing has the value of its last confirmed change. If the
 * program was killed before it answered, the old and the new value are both valid. A missing thing has the
 * value "".
 */
export class Relied {
  private readonly things = new Map<string, Set<string>>();

  async change(thing: string, value: string, ask: () => Promise<unknown>): Promise<void> {
    const possible = this.possible(thing).add(value);
    this.things.set(thing, possible);
    await ask();
    this.things.set(thing, new Set([value]));
  }

  possible(thing: string): Set<string> {
    return this.things.get(thing) ?? new Set([""]);
  }

  /** Lists lost, changed or duplicated things. A valid value that is found becomes the only valid one. */
  faults(found: readonly (readonly [thing: string, value: string])[]): string[] {
    const values = new Map(found);
    const doubles = found.filter(([thing], at) => found.findIndex(([other]) => other === thing) < at);
    const faults = doubles.map(([thing]) => `${thing} is there twice`);
    for (const thing of new Set([...this.things.keys(), ...values.keys()])) {
      const value = values.get(thing) ?? "";
      const possible = this.possible(thing);
      if (possible.has(value)) this.things.set(thing, new Set([value]));
      else faults.push(`${thing} is "${value}", not "${[...possible].join('" or "')}"`);
    }
    return faults;
  }
}
