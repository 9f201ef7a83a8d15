import { create } from "zustand";
import { MINUTE_MS } from "../../common/time";

/** What the dates and times on screen refer to. */
function readClock() {
  const now = new Date();
  const offsetIn = (month: number) => new Date(now.getFullYear(), month).getTimezoneOffset();
  return {
    minute: Math.floor(now.getTime() / MINUTE_MS),
    day: now.toDateString(),
    /** Changes when the user travels. Its name would cost 25 ms at every start. */
    timeZone: `${offsetIn(0)} ${offsetIn(6)}`,
  };
}

const useClock = create(readClock);

/** Keeps dates and times right for the lifetime of the page. */
export function startClock(): void {
  const advance = () => useClock.setState(readClock());
  setInterval(advance, MINUTE_MS);
  document.addEventListener("visibilitychange", advance);
  // Timers stand still while the computer sleeps.
  mail.on("computer:woke", advance);
}

/** Renders the component again on a new day, for texts such as "Tomorrow", and in another time zone. */
export function useDailyRerender(): void {
  useClock(({ day, timeZone }) => day + timeZone);
}

/** Renders the component again every minute, for texts such as "5 minutes ago". */
export function useMinuteRerender(): void {
  useClock(({ minute }) => minute);
}
