import type { Emit, EventMap, EventName } from "../bridge/contract";
import type { BridgeServer } from "../bridge/core";

type Listener<E extends EventName> = (payload: EventMap[E]) => void;

/** The one road for events of the core: first to listeners in the core itself, then to the window. */
export class Broadcast {
  private bridge: BridgeServer | null = null;
  private readonly everything: Emit[] = [];
  private readonly listeners = new Map<EventName, Listener<never>[]>();

  readonly emit: Emit = (name, payload) => {
    for (const listener of this.everything) listener(name, payload);
    for (const listener of this.listeners.get(name) ?? []) listener(payload as never);
    this.bridge?.emit(name, payload);
  };

  on<E extends EventName>(name: E, listener: Listener<E>): void {
    this.listeners.set(name, [...(this.listeners.get(name) ?? []), listener]);
  }

  onEvery(listener: Emit): void {
    this.everything.push(listener);
  }

  /** The window that hears the events from now on. */
  connect(bridge: BridgeServer): void {
    this.bridge?.stop();
    this.bridge = bridge;
  }
}
