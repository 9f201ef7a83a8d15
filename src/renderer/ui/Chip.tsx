import type { ReactNode } from "react";
import { classes } from "./classes";

/**
 * A small tag. `color` tints it with a colour that the user chose; the text keeps the page's colour to stay
 * legible.
 */
export function Chip({
  color,
  tone = "bg-sunken text-muted",
  className,
  children,
  tip,
}: {
  color?: string;
  /** Background and text classes, used when no colour is given. */
  tone?: string;
  className?: string;
  children: ReactNode;
  tip?: string;
}) {
  return (
    <span
      data-tip={tip}
      style={
        color
          ? {
              background: `color-mix(in srgb, ${color} 16%, transparent)`,
              color: `color-mix(in srgb, ${color} 40%, var(--ink))`,
            }
          : undefined
      }
      className={classes(
        "inline-block max-w-32 shrink-0 truncate rounded-sm px-1.5 text-2xs leading-[1.125rem] font-medium",
        !color && tone,
        className,
      )}
    >
      {children}
    </span>
  );
}
