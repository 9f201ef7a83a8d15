import type { KeyboardEvent } from "react";

/** For a row of tabs: the arrow keys, Home and End move to another tab and open it. */
export function onTabListKey(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=tab]")];
  const at = tabs.indexOf(event.target as HTMLElement);
  const target = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
  if (at < 0 || target === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  const next = tabs.at(target % tabs.length)!;
  next.focus();
  next.click();
}
