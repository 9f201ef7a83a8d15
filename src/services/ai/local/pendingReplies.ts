interface Waiting {
  key: string;
  settle(error: Error | null, value?: unknown): void;
}

/** Waits for the replies of another process, which can arrive in any order and are matched by key. */
export class PendingReplies {
  private waiting: Waiting[] = [];

  get isAnyAwaited(): boolean {
    return this.waiting.length > 0;
  }

  isAwaited = (key: string): boolean => this.waiting.some((one) => one.key === key);

  /** Fails with the given error when the reply takes too long. */
  wait<T>(key: string, limit?: { ms: number; error: Error }): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      const one: Waiting = {
        key,
        settle: (error, value) => {
          clearTimeout(timer);
          this.waiting = this.waiting.filter((other) => other !== one);
          if (error) reject(error);
          else resolve(value as T);
        },
      };
      const timer = limit && setTimeout(() => one.settle(limit.error), limit.ms).unref();
      this.waiting.push(one);
    });
  }

  resolve(key: string, value?: unknown): void {
    for (const one of this.waiting) if (one.key === key) one.settle(null, value);
  }

  fail(key: string, error: Error): void {
    for (const one of this.waiting) if (one.key === key) one.settle(error);
  }

  failAll(error: Error): void {
    for (const one of this.waiting) one.settle(error);
  }
}
