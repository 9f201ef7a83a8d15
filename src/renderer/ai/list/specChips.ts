import type { SearchSpec } from "../../../common/records/ai";

interface SpecChip {
  key: keyof SearchSpec;
  label: string;
}

/** One chip per condition, except for the search terms, which have their own field. */
export function specChips(spec: SearchSpec): SpecChip[] {
  return (Object.entries(spec) as [keyof SearchSpec, unknown][])
    .filter(([key, value]) => key !== "terms" && value !== undefined && value !== false && value !== "")
    .map(([key, value]) => ({ key, label: value === true ? key : `${key}: ${value}` }));
}

/** Removes a condition. Removing the attachment type also removes "has an attachment". */
export function withoutCondition(spec: SearchSpec, key: keyof SearchSpec): SearchSpec {
  const rest = { ...spec };
  delete rest[key];
  if (key === "attachmentType") delete rest.hasAttachment;
  return rest;
}
