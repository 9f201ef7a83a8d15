import type { Emit, EventListeners, EventName } from "../bridge/contract";
import type { BridgeServer } from "../bridge/core";
import { Emitter } from "../common/emitter";

/** All events of the core go through here: first to listeners in the core itself, then to the window. */
export class Broadcast {
  private bridge: BridgeServer | null = null;
  private readonly anyEventListeners: Emit[] = [];
  private readonly signals = new Emitter<EventListeners>();

  readonly emit: Emit = (name, payload) => {
    for (const listener of this.anyEventListeners) listener(name, payload);
    this.signals.emit(name, ...([payload] as Parameters<EventListeners[typeof name]>));
    this.bridge?.emit(name, payload);
  };

  on<E extends EventName>(name: E, listener: EventListeners[E]): void {
    this.signals.on(name, listener);
  }

  onAnyEvent(listener: Emit): void {
    this.anyEventListeners.push(listener);
  }

  /** Sends the events to this window from now on. */
  connect(bridge: BridgeServer): void {
    this.bridge?.stop();
    this.bridge = bridge;
  }
}
