import type { Pixels } from "../desktop";

/** A window's icon property: width, height, then a number per pixel. */
export function windowIcon({ width, height, argb }: Pixels): number[] {
  const icon = [width, height];
  for (let at = 0; at < argb.length; at += 4) icon.push(argb.readUInt32BE(at));
  return icon;
}
