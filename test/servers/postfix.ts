import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ServerCertificate } from "./authority";
import { authSocket } from "./dovecot";

export interface PostfixPorts {
  /** STARTTLS and sign-in. */
  submission: number;
  /** TLS from the first byte. */
  submissions: number;
  /** As `submission`, for messages up to 1 MiB only. */
  smallSubmission: number;
}

/** Stops the server process itself; killing only the start script would leave it running. */
export function endPostfix(folder: string, script: ChildProcess): void {
  try {
    const pid = Number(readFileSync(join(folder, "postfix-queue", "pid", "master.pid"), "utf8"));
    process.kill(pid, "SIGTERM");
  } catch {
    // It has already exited, or has not started yet.
    script.kill("SIGTERM");
  }
}

/**
 * Recipients "refused...@" are rejected permanently and "busy...@" temporarily; the sender "foreign...@" is
 * always rejected. Mail to the test domain goes to Dovecot; all other mail is accepted and dropped, so that
 * nothing leaves the machine.
 */
export function startPostfix(
  folder: string,
  ports: PostfixPorts,
  lmtpPort: number,
  domain: string,
  tls: ServerCertificate,
): ChildProcess {
  const config = join(folder, "postfix");
  mkdirSync(config);
  for (const name of ["queue", "data"]) mkdirSync(join(folder, `postfix-${name}`));

  writeFileSync(
    join(config, "recipients"),
    "/^refused/ 550 5.1.1 No such user here\n/^busy/ 450 4.2.1 Mailbox busy, try again later\n",
  );
  writeFileSync(join(config, "senders"), "/^foreign/ 553 5.7.1 Not owned by user\n");
  writeFileSync(
    join(config, "main.cf"),
    `
compatibility_level = 3.6
import_environment = MAIL_CONFIG MAIL_LOGTAG TZ LD_PRELOAD LD_LIBRARY_PATH FAKEROOTKEY
queue_directory = ${folder}/postfix-queue
data_directory = ${folder}/postfix-data
maillog_file = ${folder}/postfix.log
maillog_file_prefixes = ${folder}
mail_owner = postfix
setgid_group = postdrop
inet_interfaces = 127.0.0.1
inet_protocols = ipv4
myhostname = mail.${domain}
mydestination =
alias_maps =
alias_database =
local_recipient_maps =
virtual_mailbox_domains = ${domain}
virtual_mailbox_maps = static:all
virtual_transport = lmtp:inet:127.0.0.1:${lmtpPort}
default_transport = discard
disable_dns_lookups = yes
smtpd_peername_lookup = no
in_flow_delay = 0
smtpd_error_sleep_time = 0
message_size_limit = 36700160
smtpd_tls_cert_file = ${tls.certificate}
smtpd_tls_key_file = ${tls.key}
smtpd_tls_security_level = may
smtpd_sasl_auth_enable = yes
smtpd_sasl_type = dovecot
smtpd_sasl_path = ${authSocket(folder)}
smtpd_relay_restrictions = permit_sasl_authenticated, reject
smtpd_sender_restrictions = check_sender_access regexp:${config}/senders
smtpd_recipient_restrictions = check_recipient_access regexp:${config}/recipients, permit_sasl_authenticated, reject
`,
  );
  writeFileSync(
    join(config, "master.cf"),
    `
127.0.0.1:${ports.submission} inet n - n - - smtpd
127.0.0.1:${ports.submissions} inet n - n - - smtpd -o smtpd_tls_wrappermode=yes
127.0.0.1:${ports.smallSubmission} inet n - n - - smtpd -o message_size_limit=1048576
postlog unix-dgram n - n - 1 postlogd
pickup unix n - n 60 1 pickup
cleanup unix n - n - 0 cleanup
qmgr unix n - n 300 1 qmgr
tlsmgr unix - - n 1000? 1 tlsmgr
rewrite unix - - n - - trivial-rewrite
bounce unix - - n - 0 bounce
defer unix - - n - 0 bounce
trace unix - - n - 0 bounce
verify unix - - n - 1 verify
flush unix n - n 1000? 0 flush
proxymap unix - - n - - proxymap
lmtp unix - - n - - lmtp
discard unix - - n - - discard
error unix - - n - - error
retry unix - - n - - error
anvil unix - - n - 1 anvil
scache unix - - n - 1 scache
`,
  );
  return startAsRoot(
    `chown postfix "${folder}/postfix-data" && exec /usr/sbin/postfix -c "${config}" start-fg`,
  );
}

/** Postfix only starts as root, so other users run it under fakeroot. */
function startAsRoot(script: string): ChildProcess {
  const shell = ["sh", "-c", script];
  const [command, ...args] = process.getuid?.() === 0 ? shell : ["fakeroot", "--", ...shell];
  return spawn(command!, args, { stdio: "ignore" });
}
