/**
 * Runs in the page. Tests press the same place again sooner than a hand could, and the page would take that for a double
 * click. So each press that isn't part of one by its `clickCount` is dated as if a quarter of a second had passed.
 */
export function pressLikeAHand(): void {
  const { Event, addEventListener } = globalThis as unknown as {
    Event: { prototype: object };
    addEventListener(type: string, listener: (event: { timeStamp: number }) => void, capture: true): void;
  };
  const { get } = Object.getOwnPropertyDescriptor(Event.prototype, "timeStamp")!;
  const times = new WeakMap<object, number>();
  let pauses = 0;
  Object.defineProperty(Event.prototype, "timeStamp", {
    get(this: { type: string; detail: number }): number {
      if (this.type !== "mousedown") return get!.call(this);
      if (!times.has(this)) {
        if (this.detail < 2) pauses += 250;
        times.set(this, get!.call(this) + pauses);
      }
      return times.get(this)!;
    },
  });
  // Dates each press before the next one.
  addEventListener("mousedown", ({ timeStamp }) => timeStamp, true);
}
