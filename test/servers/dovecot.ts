import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ServerCertificate } from "./authority";

export interface DovecotOptions {
  /** The server's own CAPABILITY list in place of the usual one, for older servers' ways. */
  capabilities?: string;
  separator?: string;
}

export interface DovecotPorts {
  imap: number;
  imaps: number;
  lmtp: number;
  sieve: number;
}

/** The socket at which Postfix asks for sign-ins. */
export const authSocket = (folder: string) => join(folder, "dovecot/auth-smtp");
/** Anyone exists, with this password: a file of users would be read again only once a second. */
export const passwordOf = (name: string) => `secret-of-${name}`;

export function startDovecot(
  folder: string,
  ports: DovecotPorts,
  tls: ServerCertificate,
  options: DovecotOptions,
): ChildProcess {
  const run = join(folder, "dovecot");
  mkdirSync(run);
  const config = join(folder, "dovecot.conf");
  const listener = (name: string, port: number, more = "") =>
    `inet_listener ${name} {\n address = 127.0.0.1\n port = ${port}\n ${more}\n }`;
  const separator = options.separator ?? "/";
  writeFileSync(
    config,
    `
base_dir = ${run}
state_dir = ${run}
log_path = ${join(folder, "dovecot.log")}
protocols = imap lmtp sieve
ssl = yes
ssl_cert = <${tls.certificate}
ssl_key = <${tls.key}
auth_mechanisms = plain login
auth_failure_delay = 0
auth_cache_size = 0
mail_location = maildir:~/Maildir
mail_max_userip_connections = 200
first_valid_uid = 1
mail_plugins = acl
mailbox_list_index = yes
${options.capabilities ? `imap_capability = ${options.capabilities}` : ""}

passdb {
 driver = static
 args = password=${passwordOf("%n")}
}
userdb {
 driver = static
 args = uid=mail gid=mail home=${folder}/mail/%u
}
namespace inbox {
 inbox = yes
 separator = ${separator}
 prefix = ${separator === "." ? "INBOX." : ""}
 mailbox Drafts {
  auto = subscribe
  special_use = \\Drafts
 }
 mailbox Sent {
  auto = subscribe
  special_use = \\Sent
 }
 mailbox Trash {
  auto = subscribe
  special_use = \\Trash
 }
 mailbox Junk {
  auto = subscribe
  special_use = \\Junk
 }
 mailbox Archive {
  auto = subscribe
  special_use = \\Archive
 }
}
protocol imap {
 mail_plugins = $mail_plugins imap_acl
}
protocol lmtp {
 postmaster_address = postmaster@localhost
 mail_plugins = $mail_plugins sieve
}
plugin {
 acl = vfile:cache_secs=0
 sieve = file:~/sieve;active=~/.dovecot.sieve
}
service imap-login {
 service_count = 0
 ${listener("imap", ports.imap)}
 ${listener("imaps", ports.imaps, "ssl = yes")}
}
service lmtp {
 ${listener("lmtp", ports.lmtp)}
}
service managesieve-login {
 service_count = 0
 ${listener("sieve", ports.sieve)}
}
service anvil {
 unix_listener anvil-auth-penalty {
  mode = 0
 }
}
service auth {
 unix_listener auth-smtp {
  mode = 0666
 }
}
`,
  );
  return spawn("dovecot", ["-F", "-c", config], { stdio: "ignore" });
}
