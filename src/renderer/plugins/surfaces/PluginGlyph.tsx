import { Puzzle } from "lucide-react";
import { useState } from "react";
import { useCanShowPluginPicture } from "../../recovery/pluginSuspects";
import { classes } from "../../ui/classes";

/** A plug-in's icon, or the generic one if it has none or it fails to load. */
export function PluginGlyph({ src, className = "size-4" }: { src?: string; className?: string }) {
  const [failed, setFailed] = useState(false);
  const canShow = useCanShowPluginPicture(src);
  if (!src || failed) return <Puzzle aria-hidden className={classes("shrink-0", className)} />;
  // Not yet: pictures load one at a time, so that a hang can be blamed on one plug-in.
  if (!canShow) return <span className={classes("shrink-0", className)} />;
  return (
    <img
      src={src}
      alt=""
      onError={() => setFailed(true)}
      className={classes("shrink-0 object-contain", className)}
    />
  );
}
