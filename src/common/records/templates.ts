export const NEW_TEMPLATE = {
  id: "",
  /** Null: every account. */
  accountId: null as string | null,
  name: "",
  subject: "",
  html: "",
  text: "",
  /** Offered among the one-click replies. */
  quick: false,
  position: 0,
  updatedAt: "",
};

export type Template = typeof NEW_TEMPLATE;
