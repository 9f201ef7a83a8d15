import { useEffect } from "react";
import { create } from "zustand";
import { MINUTE_MS } from "../../common/time";

/** The time that the texts on screen refer to. It advances only when one of them may change. */
const useClock = create(() => ({ now: new Date() }));

let timer: ReturnType<typeof setTimeout> | undefined;
/** How many components show texts such as "5 minutes ago". */
let minuteTexts = 0;

/** Keeps relative dates right for the lifetime of the page. */
export function startClock(): void {
  advance();
  document.addEventListener("visibilitychange", advance);
  // Timers stand still while the computer sleeps.
  mail.on("computer:woke", advance);
}

function advance(): void {
  const now = new Date();
  useClock.setState({ now });
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const needsMinutes = minuteTexts > 0 && !document.hidden;
  clearTimeout(timer);
  timer = setTimeout(advance, needsMinutes ? MINUTE_MS : midnight.getTime() - now.getTime());
}

/** Renders the component again when a new day begins, for texts such as "Tomorrow". */
export function useDailyRerender(): void {
  useClock(({ now }) => now.toDateString());
}

/** Renders the component again every minute, for texts such as "5 minutes ago". */
export function useMinuteRerender(): void {
  useClock(({ now }) => Math.floor(now.getTime() / MINUTE_MS));
  useEffect(() => {
    minuteTexts++;
    if (minuteTexts === 1) advance();
    return () => {
      minuteTexts--;
    };
  }, []);
}
