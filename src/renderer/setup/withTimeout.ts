const CLIENT_TIMEOUT_MS = 45_000;

/** Stops waiting after a timeout; the request itself keeps running. */
export async function withTimeout<T>(promise: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    const error = Object.assign(new Error("Connection timed out"), { code: "ETIMEDOUT" });
    timer = setTimeout(() => reject(error), CLIENT_TIMEOUT_MS);
  });
  try {
    return await Promise.race([promise, late]);
  } finally {
    clearTimeout(timer);
  }
}
