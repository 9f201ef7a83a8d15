import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Simulates the signing and encryption of other people's mail programs: openssl and gpg in their own folder. */
export class Partners {
  readonly folder = mkdtempSync(join(tmpdir(), "mail-"));

  path(name: string): string {
    return join(this.folder, name);
  }

  write(name: string, content: string | Uint8Array): string {
    writeFileSync(this.path(name), content);
    return this.path(name);
  }

  read(name: string): Buffer {
    return readFileSync(this.path(name));
  }

  openssl(...args: string[]): Buffer {
    return execFileSync("openssl", args, { cwd: this.folder, stdio: ["ignore", "pipe", "pipe"] });
  }

  /** Returns gpg's output; its messages go to the file "gpg.log". */
  gpg(...args: string[]): Buffer {
    const options = [
      "--homedir",
      this.folder,
      "--batch",
      "--yes",
      "--trust-model",
      "always",
      "--pinentry-mode",
      "loopback",
    ];
    return execFileSync(
      "gpg",
      [...options, "--passphrase", "", "--log-file", this.path("gpg.log"), ...args],
      {
        cwd: this.folder,
        stdio: ["ignore", "pipe", "pipe"],
      },
    );
  }

  /** A certificate with its key as `<name>.pem` and `<name>.key`; `issuer` names an earlier one. */
  certificate(
    name: string,
    options: { subject: string; extensions?: string[]; issuer?: string; key?: string[] },
  ): string {
    const { subject, extensions = [], issuer, key = ["rsa:2048"] } = options;
    this.openssl(
      "req",
      "-newkey",
      ...key,
      "-nodes",
      "-keyout",
      `${name}.key`,
      "-subj",
      subject,
      "-out",
      `${name}.csr`,
    );
    this.write(`${name}.ext`, extensions.join("\n"));
    const signedBy = issuer
      ? ["-CA", `${issuer}.pem`, "-CAkey", `${issuer}.key`, "-CAcreateserial"]
      : ["-signkey", `${name}.key`];
    this.openssl(
      "x509",
      "-req",
      "-in",
      `${name}.csr`,
      "-days",
      "30",
      "-extfile",
      `${name}.ext`,
      ...signedBy,
      "-out",
      `${name}.pem`,
    );
    return this.read(`${name}.pem`).toString();
  }

  close(): void {
    execFileSync("gpgconf", ["--homedir", this.folder, "--kill", "all"]);
    rmSync(this.folder, { recursive: true, force: true });
  }
}
