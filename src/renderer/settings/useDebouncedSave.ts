import { useEffect, useRef, useState } from "react";

interface DebouncedSave<Value> {
  /** Saves this value after the pause, unless a newer one replaces it. */
  schedule(value: Value): void;
  /** Saves the pending value immediately. */
  flush(): void;
}

/** Saves a typed or dragged value once it stops changing, or at the latest on unmount or when the program quits. */
export function useDebouncedSave<Value>(save: (value: Value) => void, pauseMs: number): DebouncedSave<Value> {
  const latest = useRef(save);
  latest.current = save;
  const [debouncedSave] = useState(() => makeDebouncedSave<Value>((value) => latest.current(value), pauseMs));
  useEffect(() => {
    window.addEventListener("beforeunload", debouncedSave.flush);
    return () => {
      window.removeEventListener("beforeunload", debouncedSave.flush);
      debouncedSave.flush();
    };
  }, [debouncedSave]);
  return debouncedSave;
}

function makeDebouncedSave<Value>(save: (value: Value) => void, pauseMs: number): DebouncedSave<Value> {
  let waiting: { value: Value; timer: ReturnType<typeof setTimeout> } | null = null;
  const drop = () => {
    clearTimeout(waiting?.timer);
    waiting = null;
  };
  const flush = () => {
    if (!waiting) return;
    const { value } = waiting;
    drop();
    save(value);
  };
  return {
    schedule(value) {
      drop();
      waiting = { value, timer: setTimeout(flush, pauseMs) };
    },
    flush,
  };
}
