import { type Browser, chromium } from "playwright-core";
import { findBrowser } from "../../src/desktop/linux/findBrowser.mjs";

export function openBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: process.env.NUVELOMAIL_BROWSER ?? findBrowser() ?? "",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
}
