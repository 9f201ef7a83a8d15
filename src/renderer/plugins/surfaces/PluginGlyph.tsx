import { Puzzle } from "lucide-react";
import { useState } from "react";
import { classes } from "../../ui/classes";

/** A plug-in's icon, or the generic one if it has none or it fails to load. */
export function PluginGlyph({ src, className = "size-4" }: { src?: string; className?: string }) {
  const [failed, setFailed] = useState(false);
  if (!src || failed) return <Puzzle aria-hidden className={classes("shrink-0", className)} />;
  return (
    <img
      src={src}
      alt=""
      onError={() => setFailed(true)}
      className={classes("shrink-0 object-contain", className)}
    />
  );
}
