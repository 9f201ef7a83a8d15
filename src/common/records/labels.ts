export interface Label {
  id: string;
  name: string;
  /** "#" and six upper-case hexadecimal digits. */
  color: string;
  position: number;
  createdAt: string;
  /** Messages that carry the label; only listed labels have it. */
  count?: number;
  unread?: number;
}

export interface LabelPatch {
  name?: string;
  color?: string;
}
