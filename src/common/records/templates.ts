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
