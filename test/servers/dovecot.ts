import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { ServerCertificate } from "./authority";

export interface DovecotOptions {
  /** Replaces the usual CAPABILITY list, to imitate older servers. */
  capabilities?: string;
  separator?: string;
  /** Offers compression, as the large providers do. */
  compresses?: boolean;
  /** Adds "Views/All Mail", which shows the mail of all folders but Trash and Junk, as at Gmail. */
  allMail?: boolean;
}

export interface DovecotPorts {
  imap: number;
  imaps: number;
  lmtp: number;
  sieve: number;
}

const PROGRAM = "/usr/sbin/dovecot";
/** The socket through which Postfix checks sign-ins. */
export const authSocket = (folder: string) => join(folder, "dovecot/auth-smtp");
/** Every user name exists, with this password: a user file would be reloaded only once a second. */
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
    `inet_listener ${name} {\n port = ${port}\n ${more}\n }`;
  const separator = options.separator ?? "/";
  const is23 = execFileSync(PROGRAM, ["--version"], { encoding: "utf8" }).startsWith("2.3");
  const plugins = options.allMail ? "acl virtual" : "acl";
  writeFileSync(
    config,
    `${is23 ? settingsOf23(folder, tls) : settingsOf24(folder, tls)}
base_dir = ${run}
state_dir = ${run}
log_path = ${join(folder, "dovecot.log")}
listen = 127.0.0.1
${isRoot() ? "" : settingsWithoutRoot()}
protocols = imap lmtp sieve
ssl = yes
auth_mechanisms = plain login
auth_failure_delay = 0
auth_cache_size = 0
mail_max_userip_connections = 200
first_valid_uid = 1
mail_plugins = ${plugins}
mailbox_list_index = yes
mail_attachment_detection_options =
${options.capabilities ? `imap_capability = ${options.capabilities}` : ""}
postmaster_address = postmaster@localhost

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
${options.allMail ? allMailNamespace(folder, is23) : ""}
protocol imap {
 mail_plugins = ${plugins} imap_acl ${options.compresses && is23 ? "zlib imap_zlib" : ""}
}
protocol lmtp {
 mail_plugins = ${plugins} sieve
}
service imap-login {
 chroot =
 ${listener("imap", ports.imap)}
 ${listener("imaps", ports.imaps, "ssl = yes")}
}
service lmtp {
 ${listener("lmtp", ports.lmtp)}
}
service managesieve-login {
 chroot =
 ${listener("sieve", ports.sieve)}
}
service anvil {
 chroot =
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
  return spawn(PROGRAM, ["-F", "-c", config], { stdio: "ignore" });
}

function allMailNamespace(folder: string, is23: boolean): string {
  const views = join(folder, "views");
  mkdirSync(join(views, "All Mail"), { recursive: true });
  writeFileSync(join(views, "All Mail", "dovecot-virtual"), "*\n-Trash\n-Junk\n  all\n");
  const location = is23
    ? `location = virtual:${views}:INDEX=~/views`
    : `mail_driver = virtual\n mail_path = ${views}\n mail_index_path = ~/views\n mailbox_list_layout = fs`;
  return `
namespace views {
 prefix = Views/
 separator = /
 subscriptions = no
 ${location}
 mailbox "All Mail" {
  special_use = \\All
 }
}`;
}

/** Gives Dovecot ownership of mail files that were written directly into a mailbox. */
export function handToDovecot(folder: string): void {
  if (isRoot()) execFileSync("chown", ["-R", "mail:mail", folder]);
}

const isRoot = () => process.getuid?.() === 0;

/** Without root, everything runs as the user who starts the server. */
function settingsWithoutRoot(): string {
  const group = execFileSync("id", ["-gn"], { encoding: "utf8" }).trim();
  return `
default_internal_user = ${userInfo().username}
default_internal_group = ${group}
default_login_user = ${userInfo().username}
`;
}

/** The owner of the mail files. */
const owner = () => (isRoot() ? { uid: "mail", gid: "mail" } : userInfo());

/** The settings whose syntax changed in Dovecot 2.4. */
const settingsOf23 = (folder: string, tls: ServerCertificate) => `
ssl_cert = <${tls.certificate}
ssl_key = <${tls.key}
mail_location = maildir:~/Maildir
passdb {
 driver = static
 args = password=${passwordOf("%n")}
}
userdb {
 driver = static
 args = uid=${owner().uid} gid=${owner().gid} home=${folder}/mail/%u
}
plugin {
 acl = vfile:cache_secs=0
 sieve = file:~/sieve;active=~/.dovecot.sieve
}
service imap-login {
 service_count = 0
}
service managesieve-login {
 service_count = 0
}
`;

const settingsOf24 = (folder: string, tls: ServerCertificate) => `
dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
ssl_server_cert_file = ${tls.certificate}
ssl_server_key_file = ${tls.key}
mail_driver = maildir
mail_path = ~/Maildir
mailbox_list_layout = maildir++
passdb static {
 password = ${passwordOf("%{user | username}")}
}
userdb static {
 fields {
  uid = ${owner().uid}
  gid = ${owner().gid}
  home = ${folder}/mail/%{user}
 }
}
acl_driver = vfile
acl_cache_ttl = 0
sieve_script personal {
 driver = file
 path = ~/sieve
 active_path = ~/.dovecot.sieve
}
service imap-login {
 restart_request_count = unlimited
}
service managesieve-login {
 restart_request_count = unlimited
}
`;
