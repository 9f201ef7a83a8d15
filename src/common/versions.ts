const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;

/** Above 0 when `a` is newer, 0 when they are equal; null when one of them isn't a version. */
export function compareVersions(a: string, b: string): number | null {
  const [first, second] = [a, b].map((text) => VERSION.exec(text.trim()));
  if (!first || !second) return null;
  for (const part of [1, 2, 3]) {
    const difference = Number(first[part]) - Number(second[part]);
    if (difference !== 0) return difference;
  }
  return comparePreReleases(first[4], second[4]);
}

export const isNewerVersion = (version: string, than: string) => (compareVersions(version, than) ?? 0) > 0;

/** Whether the version is a pre-release. */
export const isPreRelease = (version: string): boolean => VERSION.exec(version.trim())?.[4] !== undefined;

/** A version without a pre-release tag is the final release, and therefore newer. */
function comparePreReleases(a: string | undefined, b: string | undefined): number {
  if (a === b) return 0;
  if (a === undefined) return 1;
  if (b === undefined) return -1;
  const others = b.split(".");
  for (const [at, part] of a.split(".").entries()) {
    const other = others[at];
    if (other === undefined) return 1;
    if (part !== other) return comparePart(part, other);
  }
  return -1;
}

function comparePart(a: string, b: string): number {
  const [isNumber, otherIsNumber] = [a, b].map((part) => /^\d+$/.test(part));
  if (isNumber && otherIsNumber) return Number(a) - Number(b);
  if (isNumber !== otherIsNumber) return isNumber ? -1 : 1;
  return a < b ? -1 : 1;
}
