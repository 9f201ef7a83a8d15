import { useState } from "react";

/** A text in which a number runs, for places that are read aloud when they change: that happens once, as it begins. */
export function CountingText({ children }: { children: string }) {
  const [first] = useState(children);
  return (
    <>
      <span className="sr-only">{first}</span>
      <span aria-hidden>{children}</span>
    </>
  );
}
