export const LABEL_NAME_MAX = 60;

/** The palette that new labels are coloured from. */
export const LABEL_COLORS = [
  "#6C4BD8",
  "#3F86C4",
  "#0EA5A4",
  "#3C9D63",
  "#9A8A1E",
  "#E0892F",
  "#D8483B",
  "#D8638A",
  "#7A7F8C",
] as const;
