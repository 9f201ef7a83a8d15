const DEBOUNCE_MS = 300;

/** Returns a function that runs the work once a burst of calls is over. */
export function debounced(run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(run, DEBOUNCE_MS);
  };
}
