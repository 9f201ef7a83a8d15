import type { SendMailOptions } from "nodemailer";
import { escapeHtml } from "../../../src/common/escapeHtml";

export interface SampleMail {
  folder: "INBOX" | "Sent" | "Archive";
  hoursAgo: number;
  seen: boolean;
  flagged?: boolean;
  mail: SendMailOptions;
}

export const ME = { name: "Anna Berger", address: "anna@example.test" };

export function paragraphs(text: string): string {
  const lines = text.split("\n\n").map((part) => `<p>${escapeHtml(part).replace(/\n/g, "<br>")}</p>`);
  return lines.join("\n");
}

export function slug(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]+/g, "-");
}
