import { type ComponentProps, type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { setTabStop } from "./tabStops";

const RADIOS = "[role=radio]:enabled";
const STEPS: Record<string, 1 | -1> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

const radiosOf = (group: Element) => [...group.querySelectorAll<HTMLElement>(RADIOS)];

interface RadioGroupProps extends ComponentProps<"div"> {
  label: string;
  /** Choosing closes the group, so the arrow keys only move the focus. */
  closesOnChoice?: boolean;
}

/** Holds `Radio` buttons. Tab stops at the chosen one, and the arrow keys choose among them. */
export function RadioGroup({ label, closesOnChoice = false, ...rest }: RadioGroupProps) {
  const group = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const radios = radiosOf(group.current!);
    setTabStop(radios, radios.find((radio) => radio.ariaChecked === "true") ?? radios[0]);
  });
  const onKeyDown = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    const radios = radiosOf(group.current!);
    const at = radios.indexOf(event.target as HTMLElement);
    if (!step || at < 0) return;
    event.preventDefault();
    const next = radios.at((at + step) % radios.length)!;
    setTabStop(radios, next);
    next.focus();
    if (!closesOnChoice) next.click();
  };
  return <div ref={group} role="radiogroup" aria-label={label} onKeyDown={onKeyDown} {...rest} />;
}

/** One of the buttons in a `RadioGroup`, which can show more than a text. */
export function Radio({ checked, ...button }: ComponentProps<"button"> & { checked: boolean }) {
  // biome-ignore lint/a11y/useSemanticElements: a native radio button can't be drawn as anything else
  return <button type="button" role="radio" aria-checked={checked} {...button} />;
}
