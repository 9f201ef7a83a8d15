import { setTimeout as sleep } from "node:timers/promises";
import { classifyAccountError, errorDetail } from "../../common/accountErrors";
import { errorFields, firstLine } from "../../common/errors";
import { serversOf } from "../../common/mailPresets";
import type { AccountInput } from "../../common/records/requests";
import type { AccountTestResult } from "../../common/records/sync";
import { ImapSmtpProvider } from "../../providers/imap/imapSmtpProvider";
import { verifySmtp } from "../../providers/imap/smtp";
import type { Credentials } from "../../providers/mailProvider";

const TEST_TIMEOUT_MS = 30_000;

/** Tries an account on its servers before it is added. */
export async function testAccount(input: AccountInput, isOnline: () => boolean): Promise<AccountTestResult> {
  let stage: "imap" | "smtp" = "imap";
  let provider: ImapSmtpProvider | null = null;

  const attempt = async () => {
    const { imap, smtp, creds } = settingsFromInput(input);
    provider = new ImapSmtpProvider(imap, smtp, creds);
    await provider.connect();
    await provider.listFolders();
    await provider.disconnect();
    stage = "smtp";
    await verifySmtp(smtp, creds);
  };
  const timeLimit = sleep(TEST_TIMEOUT_MS, null, { ref: false }).then(() => {
    throw Object.assign(new Error("Connection timed out"), { code: "ETIMEDOUT" });
  });

  try {
    await Promise.race([attempt(), timeLimit]);
    return { ok: true, error: null, code: null, stage: null };
  } catch (error) {
    (provider as ImapSmtpProvider | null)?.disconnect().catch(() => {});
    const code = classifyAccountError(error);
    const offline = ["host", "timeout", "unknown"].includes(code) && !isOnline();
    // The server's response says more than the generic "command failed".
    const detail = firstLine(errorFields(error).responseText) || errorDetail(error);
    return { ok: false, error: detail, code: offline ? "offline" : code, stage };
  }
}

/** The servers and credentials of an account that isn't stored yet. */
function settingsFromInput(input: AccountInput) {
  const { imap, smtp } = serversOf(input);
  if (!imap || !smtp) throw new Error("Server settings are required");
  const user = input.email;
  const creds: Credentials = input.oauth
    ? { kind: "oauth", user, ...input.oauth }
    : { kind: "password", user, password: input.password ?? "" };
  return { imap, smtp, creds };
}
