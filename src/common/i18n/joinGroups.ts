type Joined<Group> = (Group extends unknown ? (group: Group) => void : never) extends (all: infer All) => void
  ? All
  : never;

/** Joins groups of texts into one catalogue. Spreading them takes V8 over 100 ms, at every start. */
export function joinGroups<Groups extends object>(groups: Groups): Joined<Groups[keyof Groups]> {
  return Object.assign(Object.create(null), ...Object.values(groups));
}
