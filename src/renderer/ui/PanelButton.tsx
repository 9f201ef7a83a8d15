import { type ReactNode, useRef, useState } from "react";

export interface PanelButtonProps {
  /** Draws the button; spread the given props on it. */
  button: (props: {
    onClick: () => void;
    "aria-haspopup": "menu" | "dialog";
    "aria-expanded": boolean;
  }) => ReactNode;
  opens: "menu" | "dialog";
  /** The panel that the button opens and closes. */
  children: (anchor: Element, close: () => void) => ReactNode;
}

/** A button with the panel that it opens. */
export function PanelButton({ button, opens, children }: PanelButtonProps) {
  const holder = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  return (
    <span ref={holder} className="inline-flex min-w-0">
      {button({ onClick: () => setOpen(!open), "aria-haspopup": opens, "aria-expanded": open })}
      {open && holder.current && children(holder.current, () => setOpen(false))}
    </span>
  );
}
