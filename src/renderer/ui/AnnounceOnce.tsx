import { useState } from "react";

/** A text with a running number, for live regions: screen readers announce only its first value. */
export function AnnounceOnce({ children }: { children: string }) {
  const [first] = useState(children);
  return (
    <>
      <span className="sr-only">{first}</span>
      <span aria-hidden>{children}</span>
    </>
  );
}
