type Joined<Groups> = Groups extends [infer First, ...infer Rest] ? First & Joined<Rest> : unknown;

/** Joins groups of texts into one catalogue. Spreading them takes V8 over 100 ms, at every start. */
export function joinGroups<Groups extends object[]>(...groups: Groups): Joined<Groups> {
  return Object.assign(Object.create(null), ...groups);
}
