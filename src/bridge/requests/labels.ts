import type { Label, LabelPatch } from "../../common/records/labels";

export interface LabelsRequests {
  list(): Label[];
  create(name: string, color?: string): Label;
  update(id: string, patch: LabelPatch): Label;
  delete(id: string): void;
  apply(messageIds: string[], addLabelIds: string[], removeLabelIds: string[]): void;
}

export interface LabelsEvents {
  "labels:changed": Record<string, never>;
}
