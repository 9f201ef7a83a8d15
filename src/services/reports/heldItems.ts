import { randomBytes } from "node:crypto";

const HOLD_MS = 30 * 60_000;

/** Holds the items that the user has previewed, so that exactly those are sent. */
export class HeldItems<T> {
  private readonly items = new Map<string, { item: T; at: number }>();

  hold(item: T): string {
    const oldest = Date.now() - HOLD_MS;
    for (const [token, { at }] of this.items) if (at < oldest) this.items.delete(token);
    const token = `${Date.now().toString(36)}-${randomBytes(8).toString("hex").slice(0, 10)}`;
    this.items.set(token, { item, at: Date.now() });
    return token;
  }

  get(token: string): T | undefined {
    return this.items.get(token)?.item;
  }

  drop(token: string): void {
    this.items.delete(token);
  }
}
