/** The interface that this host offers to plug-ins. */
export const PLUGIN_API_VERSION = "1.2.0";

export const SEMVER = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

export function parseSemver(version: string): [number, number, number] | null {
  const match = SEMVER.exec(version);
  return match && [Number(match[1]), Number(match[2]), Number(match[3])];
}

/**
 * Only the sign of the result matters. Pre-releases count as their release; invalid versions are compared as
 * text.
 */
export function compareSemver(a: string, b: string): number {
  const left = parseSemver(a);
  const right = parseSemver(b);
  if (!left || !right) return a.localeCompare(b);
  const differences = left.map((part, at) => part - right[at]!);
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0);
}

export function apiVersionSatisfied(requested: string, host: string): boolean {
  const wanted = parseSemver(requested);
  const offered = parseSemver(host);
  return wanted !== null && wanted[0] === offered?.[0] && compareSemver(host, requested) >= 0;
}

export const appVersionSatisfied = (record: { minAppVersion?: string }, appVersion: string): boolean =>
  !record.minAppVersion || compareSemver(appVersion, record.minAppVersion) >= 0;
