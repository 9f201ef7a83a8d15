import type { Page } from "playwright-core";
import type { MailUser } from "../servers/mailServers";

export interface TypedServers {
  host: string;
  imaps: number;
  submissions: number;
}

/** Types an account of the test servers into the wizard, as a user would, and opens the inbox. */
export async function addAccount(page: Page, servers: TypedServers, user: MailUser, name: string) {
  await page.getByRole("button", { name: "Other email" }).click();
  await page.getByLabel("Email address").fill(user.email);
  await page.getByLabel("Your name (shown to people you email)").fill(name);
  await page.getByLabel("Password", { exact: true }).fill(user.password);
  for (const [group, port] of [
    ["Incoming mail (IMAP)", servers.imaps],
    ["Outgoing mail (SMTP)", servers.submissions],
  ] as const) {
    const row = page.getByRole("group", { name: group });
    await row.getByLabel("SSL/TLS").check();
    await row.getByLabel("Server").fill(servers.host);
    await row.getByLabel("Port").fill(String(port));
  }
  await page.getByRole("button", { name: "Connect", exact: true }).click();
  await page.getByRole("button", { name: "Open inbox", exact: true }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
}
