import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import {
  aManifest,
  type Files,
  signedPackage,
  TEST_KEYS,
  withManifest,
  type ZipLie,
  zip,
} from "../../../../test/plugins/packages";
import type { PluginManifest } from "../../../common/records/plugins";
import { loadDevPackage, openPackage } from "./loadPackage";
import { parseManifest } from "./manifest";
import { readZip, safeEntryName } from "./zip";

const button = { title: "Add", command: "add" };

describe("a manifest", () => {
  const issuesOf = (changes: object) => {
    const parsed = parseManifest({ ...aManifest(), ...changes });
    return parsed.ok ? [] : parsed.issues.map(({ path, message }) => `${path}: ${message}`);
  };

  it("is read with current names, with defaults filled in, and without meaningless fields", () => {
    const publisher = { name: "Example", nonsense: 1 };
    const parsed = parseManifest({ ...aManifest(), publisher, permissions: ["account.zm47"] });
    expect(parsed).toMatchObject({
      ok: true,
      manifest: { permissions: ["account.kestro"], allowedDomains: [], icons: {} },
    });
    expect((parsed as { manifest: PluginManifest }).manifest.publisher).toEqual({ name: "Example" });
  });

  it.each<[string, object, string[]]>([
    ["no id", { id: "Sums" }, ["id: must be a lowercase reverse-DNS id like com.example.notes"]],
    [
      "a later interface",
      { apiVersion: "1.2.1" },
      ["apiVersion: needs host API 1.2.1; this host implements 1.2.0"],
    ],
    [
      "one permission under two names",
      { permissions: ["account.zm47", "account.kestro"] },
      ['permissions: duplicate permission "account.kestro"'],
    ],
    [
      "a button without its command",
      { background: "b.js", extensionPoints: { composeToolbar: [button] } },
      ['extensionPoints.composeToolbar.0.command: "add" is not declared in extensionPoints.commands'],
    ],
    [
      "a hook without background and permission",
      { extensionPoints: { onBeforeSend: true }, permissions: ["mail.content"] },
      [
        "background: required when the plugin declares hooks, commands, toolbar buttons or message actions",
        'extensionPoints.onBeforeSend: needs the "compose.modify" permission (the hook reads the draft)',
      ],
    ],
    [
      "a way out of the package",
      { background: "a/\n/../b.js" },
      ['background: must be a relative path inside the package (no leading slash, no "..")'],
    ],
    [
      "a host that is none",
      { allowedDomains: ["https://example.com"] },
      ["allowedDomains.0: must be a host like api.example.com or *.example.com"],
    ],
  ])("is refused with %s", (_, changes, issues) => {
    expect(issuesOf(changes)).toEqual(issues);
  });

  it.each<[string, object]>([
    ["a permission that can't be made into text", { permissions: [{ toString: 1 }] }],
    ["a length that is no number", { name: { length: { toString: 1 } } }],
    ["a version too long for a folder", { version: `1.0.0-${"a".repeat(300)}` }],
    ["a name that can't be seen", { name: "\u3164 \u2800" }],
    ["no end", { homepage: `https://example.com/${"a".repeat(100_000)}` }],
  ])("is refused without an exception for %s", (_, changes) => {
    expect(parseManifest(JSON.stringify({ ...aManifest(), ...changes })).ok).toBe(false);
  });

  it.each([
    "Nuvelo Mail",
    "nuvelo-mail!",
    "N u v e l o",
    "ＮＵＶＥＬＯ Mail",
    "Nuvelо Mаil",
    "Nuve|o Mail",
    "Nuve\u200blo\u3164 Mail",
    "Νυvеӏ๐ Security",
    "Your Nuvelo Mail",
    "Nuvélo อีเมล",
    "นูเวโล เมล",
    "\u202eliaM olevuN",
    "for Nuvelo Mail",
  ])("can't pose as the program: %s", (name) => {
    const message = "must not be taken for Nuvelo Mail's own name";
    const changes = { name, publisher: { name }, localized: { th: { name } } };
    expect(issuesOf(changes)).toEqual([
      `name: ${message}`,
      `publisher.name: ${message}`,
      `localized.th.name: ${message}`,
    ]);
  });

  it.each([
    "Notes for Nuvelo Mail",
    "บันทึกสำหรับ Nuvelo Mail",
    "Novel Mail",
    "Manu Veloso",
    "Mail Merge",
    "הערות",
    "Ærlig øl 🍺",
  ])("may have a name of its own: %s", (name) => expect(issuesOf({ name })).toEqual([]));

  it("tells unknown members from harmless ones", () => {
    expect(issuesOf({ surprise: 1 })).toHaveLength(1);
    expect(issuesOf({ extensionPoints: { surprise: 1 } })).toHaveLength(1);
    expect(issuesOf({ localized: { th: { surprise: 1 } } })).toHaveLength(1);
  });
});

describe("an archive", () => {
  const files = { "a.txt": "a", "b/c.txt": "c".repeat(1000), "b/": "" };

  it("is read as it was written", async () => {
    const read = await readZip(Buffer.concat([zip(files)]));
    expect([...read].map(([name, data]) => [name, data.toString()])).toEqual(
      Object.entries(files).slice(0, 2),
    );
  });

  it.each<[string, ZipLie, string]>([
    ["encrypted", { flags: 1 }, 'entry "a.txt" is encrypted'],
    ["packed in another way", { method: 12 }, 'entry "a.txt" uses unsupported compression method 12'],
    ["too large", { size: 21 * 1024 * 1024 }, 'entry "a.txt" is larger than 20971520 bytes'],
    ["of another size", { size: 2 }, 'entry "a.txt" size mismatch'],
    ["damaged", { crc: 1 }, 'entry "a.txt" CRC mismatch'],
    ["nowhere", { offset: 5 }, 'bad local header for "a.txt"'],
    ["stored but packed", { method: 0 }, 'entry "a.txt" size mismatch'],
  ])("is refused when a file is %s", async (_, lie, message) => {
    await expect(readZip(zip(files, { "a.txt": lie }))).rejects.toThrow(message);
  });

  it.each<[string, Files]>([
    ['entry "a" is both a file and a folder', { "a/b/c": "", "a.txt": "", a: "" }],
    ["has too long a path", { ["ก".repeat(86)]: "" }],
    ["has too long a path", { [`${"a/".repeat(2100)}b`]: "" }],
  ])("is refused when it could not be written to the disk: %s", async (message, files) => {
    await expect(readZip(zip(files))).rejects.toThrow(message);
  });

  it("never unpacks more than the limit, whatever sizes it declares", async () => {
    const bomb = zip({ "a.txt": Buffer.alloc(30 * 1024 * 1024) }, { "a.txt": { size: 10 } });
    expect(bomb.length).toBeLessThan(50_000);
    await expect(readZip(bomb)).rejects.toThrow('entry "a.txt" failed to decompress');
  });

  it("is refused for a bad size, end record or file name", async () => {
    const many = Object.fromEntries(Array.from({ length: 501 }, (_, at) => [`${at}`, ""]));
    await expect(readZip(zip(many))).rejects.toThrow("too many entries (501 > 500)");
    await expect(readZip(Buffer.alloc(10))).rejects.toThrow("not a zip file (too small)");
    await expect(readZip(Buffer.alloc(100_000))).rejects.toThrow("no end-of-central-directory record");
    await expect(readZip(zip({ "../a": "" }))).rejects.toThrow('entry "../a" has an unsafe path');
    for (const name of ["a//b", "./a", "a/../b", "/a", "C:a", "a\\b", "a\0", "dir/"]) {
      expect(safeEntryName(name)).toBeNull();
    }
    expect(safeEntryName("ui/panel.html")).toBe("ui/panel.html");
  });
});

describe("a package", () => {
  const open = async (files: Files) => openPackage(await signedPackage(files), TEST_KEYS);

  it("is trusted when it is unchanged since signing, even inside a top folder", async () => {
    const files = withManifest({ icons: { "32": "lost.png" } }, { "readme.txt": "hello" });
    const opened = await open(files);
    expect(opened).toMatchObject({ source: "store", signedBy: TEST_KEYS.packageKeyId });
    expect(opened.warnings).toEqual(['plugin.json references "lost.png" but the package has no such file']);
    const signed = await readZip(await signedPackage(files));
    const inFolder = Object.fromEntries([...signed].map(([path, data]) => [`sums/${path}`, data]));
    expect(await openPackage(zip(inFolder), TEST_KEYS)).toMatchObject({ source: "store" });
  });

  it("is refused when anything in it was changed", async () => {
    const signed = await readZip(await signedPackage(withManifest({}, { "a.js": "1" })));
    const changed = { ...Object.fromEntries(signed), "a.js": "2" };
    await expect(openPackage(zip(changed), TEST_KEYS)).rejects.toMatchObject({
      code: "invalid-package",
      detail: "signature verification failed (digest-mismatch) — the package was altered after signing",
    });
  });

  it("is refused when unsigned or signed by a stranger, but a developer's folder needs no signature", async () => {
    const files = withManifest();
    await expect(openPackage(zip(files), TEST_KEYS)).rejects.toThrow(/^untrusted-package:not-signed: /);
    const strangers = await signedPackage(files, { keyId: "0123456789abcdef" });
    await expect(openPackage(strangers, TEST_KEYS)).rejects.toThrow(/^untrusted-package:unknown-signer: /);
    expect(await loadDevPackage(await readZip(strangers), TEST_KEYS)).toMatchObject({
      source: "dev",
      signedBy: null,
      warnings: [expect.stringContaining("unknown key")],
    });
    await expect(openPackage(zip({ README: "" }), TEST_KEYS)).rejects.toThrow(
      "invalid-package:plugin.json is missing from the package root",
    );
  });

  it("can be made with common tools", async () => {
    const folder = mkdtempSync(join(tmpdir(), "plugin-"));
    const run = (program: string, ...args: string[]) => execFileSync(program, args, { cwd: folder });
    try {
      run("openssl", "genpkey", "-algorithm", "ed25519", "-out", "key.pem");
      run("openssl", "pkey", "-in", "key.pem", "-pubout", "-out", "public.pem");
      const packagePublicKeyPem = readFileSync(join(folder, "public.pem"), "utf8");
      writeFileSync(join(folder, "plugin.json"), JSON.stringify(aManifest()));
      const hash = run("sha256sum", "plugin.json").toString().slice(0, 64);
      writeFileSync(join(folder, "digest"), `plugin.json\0${hash}\n`);
      run("openssl", "pkeyutl", "-sign", "-rawin", "-inkey", "key.pem", "-in", "digest", "-out", "signature");
      const signature = {
        v: 1,
        alg: "Ed25519",
        keyId: "mine",
        publisher: "Example",
        signature: readFileSync(join(folder, "signature")).toString("base64url"),
        digest: run("sha256sum", "digest").toString().slice(0, 64),
      };
      writeFileSync(join(folder, "signature.json"), JSON.stringify(signature));
      run("zip", "-q", "sums.nuveloplugin", "plugin.json", "signature.json");
      const bytes = readFileSync(join(folder, "sums.nuveloplugin"));
      const key = { packageKeyId: "mine", packagePublicKeyPem };
      expect(await openPackage(bytes, key)).toMatchObject({ source: "store" });
    } finally {
      rmSync(folder, { recursive: true });
    }
  });
});
