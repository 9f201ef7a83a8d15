/** Listeners by signal name. */
// biome-ignore lint/suspicious/noExplicitAny: each signal has its own arguments
export class Emitter<T extends { [K in keyof T]: (...args: any[]) => void }> {
  private readonly listeners = new Map<keyof T, Set<T[keyof T]>>();

  /**
   * With `onFault`, an error in one listener goes there and the others are still called. Without it, `emit` throws it.
   */
  constructor(private readonly onFault?: (error: unknown, signal: keyof T) => void) {}

  /** Returns a function that removes the listener. */
  on<K extends keyof T>(signal: K, listener: T[K]): () => void {
    const group = this.listeners.get(signal) ?? new Set();
    this.listeners.set(signal, group.add(listener));
    return () => void group.delete(listener);
  }

  emit<K extends keyof T>(signal: K, ...args: Parameters<T[K]>): void {
    for (const listener of [...(this.listeners.get(signal) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        if (!this.onFault) throw error;
        this.onFault(error, signal);
      }
    }
  }
}
