import { expect, test } from "vitest";
import { brandText } from "./brand";

test.each([
  ["RU47 Dure by Zolmarix47", "Nuvelo Mail by Kestro Vandu"],
  ["Your ZM47 account, ZM47", "Your Kestro Vandu ID, Kestro Vandu"],
  ["ZM47Mail xZM47", "ZM47Mail xZM47"],
])("%s", (text, branded) => expect(brandText(text)).toBe(branded));
