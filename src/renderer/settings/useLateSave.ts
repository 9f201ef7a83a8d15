import { useEffect, useRef, useState } from "react";

interface LateSave<Value> {
  /** Saves this value after the pause, unless a newer one replaces it. */
  later(value: Value): void;
  /** Saves the pending value immediately. */
  now(): void;
}

/** Saves a typed or dragged value once it stops changing, or at the latest on unmount or when the program quits. */
export function useLateSave<Value>(save: (value: Value) => void, pauseMs: number): LateSave<Value> {
  const latest = useRef(save);
  latest.current = save;
  const [lateSave] = useState(() => makeLateSave<Value>((value) => latest.current(value), pauseMs));
  useEffect(() => {
    window.addEventListener("beforeunload", lateSave.now);
    return () => {
      window.removeEventListener("beforeunload", lateSave.now);
      lateSave.now();
    };
  }, [lateSave]);
  return lateSave;
}

function makeLateSave<Value>(save: (value: Value) => void, pauseMs: number): LateSave<Value> {
  let waiting: { value: Value; timer: ReturnType<typeof setTimeout> } | null = null;
  const drop = () => {
    clearTimeout(waiting?.timer);
    waiting = null;
  };
  const now = () => {
    if (!waiting) return;
    const { value } = waiting;
    drop();
    save(value);
  };
  return {
    later(value) {
      drop();
      waiting = { value, timer: setTimeout(now, pauseMs) };
    },
    now,
  };
}
