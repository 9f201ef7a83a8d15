export interface Template {
  id: string;
  /** Null: every account. */
  accountId: string | null;
  name: string;
  subject: string;
  html: string;
  text: string;
  /** Offered among the one-click replies. */
  quick: boolean;
  position: number;
  updatedAt: string;
}

export const NEW_TEMPLATE: Template = {
  id: "",
  accountId: null,
  name: "",
  subject: "",
  html: "",
  text: "",
  quick: false,
  position: 0,
  updatedAt: "",
};
