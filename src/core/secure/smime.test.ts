import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { type SmimeSigner, verifySignature } from "./cmsSignature";
import { encryptMessage, signMessage, unwrapSmime } from "./smime";
import { Partners } from "./testing/partners";

const partners = new Partners();
const MAIL_CA = ["basicConstraints=critical,CA:TRUE", "keyUsage=critical,keyCertSign,cRLSign"];
const FOR_MAIL = ["basicConstraints=CA:FALSE", "extendedKeyUsage=emailProtection"];
const message = Buffer.from(
  "From: Alice <alice@example.org>\r\nSubject: Hi\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nGrüße, all of you\r\n",
);
let ca: string;
let alice: SmimeSigner;

function signerOf(name: string, chainPems: string[] = []): SmimeSigner {
  return {
    certPem: partners.read(`${name}.pem`).toString(),
    keyPem: partners.read(`${name}.key`).toString(),
    chainPems,
  };
}

beforeAll(() => {
  ca = partners.certificate("ca", { subject: "/CN=Mail Authority", extensions: MAIL_CA });
  const between = partners.certificate("between", {
    subject: "/CN=Issuing",
    extensions: MAIL_CA,
    issuer: "ca",
  });
  const subject = "/CN=Alice Example/emailAddress=alice@example.org";
  partners.certificate("alice", { subject, extensions: FOR_MAIL, issuer: "between" });
  alice = signerOf("alice", [between]);
  const curve = (name: string) => ["ec", "-pkeyopt", `ec_paramgen_curve:${name}`];
  const extensions = FOR_MAIL;
  partners.certificate("brainpool", {
    subject,
    extensions,
    issuer: "between",
    key: curve("brainpoolP256r1"),
  });
  partners.certificate("curve", { subject, extensions, issuer: "between", key: curve("secp384r1") });
  partners.certificate("pss", { subject, extensions: FOR_MAIL, issuer: "between", key: ["rsa-pss"] });
});

afterAll(() => partners.close());

describe("our mail in their program", () => {
  it("shows a good signature", async () => {
    partners.write("signed.eml", await signMessage(message, alice));
    const text = partners
      .openssl("cms", "-verify", "-in", "signed.eml", "-CAfile", "ca.pem", "-purpose", "any")
      .toString();
    expect(text).toContain("Grüße, all of you");
  });

  it.each(["alice", "brainpool", "curve"])("decrypts with the key of %s", async (reader) => {
    const everybody = ["alice", "brainpool", "curve"].map((name) => signerOf(name).certPem);
    partners.write("secret.eml", await encryptMessage(message, everybody));
    const text = partners.openssl(
      "cms",
      "-decrypt",
      "-in",
      "secret.eml",
      "-recip",
      `${reader}.pem`,
      "-inkey",
      `${reader}.key`,
    );
    expect(text.toString()).toContain("Grüße, all of you");
  });
});

describe("their mail here", () => {
  const keys = () => [alice.keyPem];
  const trust = () => ({ trustedPems: [ca], fromEmail: "alice@example.org" });

  it.each([
    { how: "as by default", cipher: [], padding: [] },
    { how: "with triple DES", cipher: ["-des3"], padding: [] },
    { how: "in pieces", cipher: ["-aes128", "-stream"], padding: [] },
    { how: "with OAEP", cipher: [], padding: ["rsa_padding_mode:oaep"] },
    { how: "with OAEP and SHA-256", cipher: [], padding: ["rsa_padding_mode:oaep", "rsa_oaep_md:sha256"] },
  ])("opens when encrypted $how", async ({ cipher, padding }) => {
    partners.write("inner.txt", "Content-Type: text/plain\r\n\r\nfor your eyes");
    const keyOptions = padding.flatMap((option) => ["-keyopt", option]);
    const files = ["-in", "inner.txt", "-out", "in.eml"];
    partners.openssl("cms", "-encrypt", ...files, ...cipher, "-recip", "alice.pem", ...keyOptions);
    const result = await unwrapSmime(partners.read("in.eml"), { keys: keys(), trust: trust() });
    expect(result).toMatchObject({ encrypted: true, error: null, signature: null });
    expect(Buffer.from(result!.raw).toString()).toContain("for your eyes");
  });

  it.each([
    ["beside the text", []],
    ["around the text", ["-nodetach"]],
    ["by key identifier", ["-keyid"]],
    ["with PSS", ["-keyopt", "rsa_padding_mode:pss"]],
    ["with SHA-1", ["-md", "sha1"]],
    ["by a key for PSS alone", ["-signer", "pss.pem", "-inkey", "pss.key"]],
    ["by a key on a Brainpool curve", ["-signer", "brainpool.pem", "-inkey", "brainpool.key"]],
  ])("has a valid signature %s", async (_, options) => {
    partners.write("inner.txt", "Content-Type: text/plain\r\n\r\nsigned words\r\n");
    const alices = options.includes("-signer") ? [] : ["-signer", "alice.pem", "-inkey", "alice.key"];
    const signer = [...alices, "-certfile", "between.pem"];
    partners.openssl("cms", "-sign", "-in", "inner.txt", "-out", "in.eml", ...signer, ...options);
    const result = await unwrapSmime(partners.read("in.eml"), { keys: [], trust: trust() });
    expect(result!.signature).toMatchObject({ state: "valid", reason: null });
    expect(Buffer.from(result!.raw).toString()).toContain("signed words");
  });
});

describe("a signature", () => {
  const verdict = async (raw: Uint8Array, fromEmail = "alice@example.org") => {
    const result = await unwrapSmime(raw, { keys: [], trust: { trustedPems: [ca], fromEmail } });
    return [result!.signature!.state, result!.signature!.reason];
  };
  const forged = (signer: SmimeSigner) => signMessage(message, signer).then((raw) => verdict(raw));

  it("covers every byte of the text and the address of its sender", async () => {
    const signed = await signMessage(message, alice);
    expect(await verdict(signed)).toEqual(["valid", null]);
    expect(await verdict(signed, "mallory@example.org")).toEqual(["invalid", "from-mismatch"]);
    const changed = Buffer.from(signed.toString("latin1").replace("all of you", "none of you"), "latin1");
    expect(await verdict(changed)).toEqual(["invalid", "signature-mismatch"]);
  });

  it("is not trusted from a self-made certificate, whichever others it includes", async () => {
    const subject = "/CN=Alice Example/emailAddress=alice@example.org";
    partners.certificate("forger", { subject, extensions: FOR_MAIL });
    expect(await forged(signerOf("forger", [alice.certPem, ...alice.chainPems]))).toEqual([
      "unknown-signer",
      "untrusted-chain",
    ]);
  });

  it("is not trusted from a web server’s certificate", async () => {
    const extensions = ["extendedKeyUsage=serverAuth"];
    partners.certificate("web", { subject: "/CN=www.example.net", extensions, issuer: "ca" });
    expect(await forged(signerOf("web"))).toEqual(["unknown-signer", "not-for-mail"]);
  });

  it.each([
    {
      limit: "may have no others below it",
      extensions: ["basicConstraints=critical,CA:TRUE,pathlen:0"],
      between: true,
    },
    { limit: "is for web servers", extensions: [MAIL_CA[0]!, "extendedKeyUsage=serverAuth"] },
    { limit: "has an unknown critical extension", extensions: [MAIL_CA[0]!, "1.2.3.4=critical,ASN1:NULL"] },
  ])("is not trusted when its authority $limit", async ({ extensions, between }) => {
    const limited = partners.certificate("limited", { subject: "/CN=Limited", extensions, issuer: "ca" });
    const below = partners.certificate("below", {
      subject: "/CN=Below",
      extensions: MAIL_CA,
      issuer: "limited",
    });
    const subject = "/CN=Alice/emailAddress=alice@example.org";
    const issuer = between ? "below" : "limited";
    partners.certificate("theirs", { subject, extensions: FOR_MAIL, issuer });
    const signer = signerOf("theirs", [limited, below]);
    partners.write("signed.eml", await signMessage(message, signer));
    const verify = () => partners.openssl("cms", "-verify", "-in", "signed.eml", "-CAfile", "ca.pem");
    expect(verify).toThrow();
    expect(await forged(signer)).toEqual(["unknown-signer", "untrusted-chain"]);
  });

  it.each([
    { limit: "permitted;email:example.org", names: "email:alice@example.org", state: "valid" },
    { limit: "permitted;email:.org", names: "email:alice@example.org,email:a@other.org", state: "valid" },
    { limit: "permitted;email:small.org", names: "email:a@small.org,email:alice@example.org" },
    { limit: "permitted;email:ample.org", names: "email:a@ample.org,email:alice@example.org" },
    {
      limit: "permitted;email:small.org",
      names: "email:a@small.org",
      subject: "/emailAddress=alice@example.org",
    },
    { limit: "excluded;email:example.org", names: "email:a@small.org,email:alice@EXAMPLE.org" },
  ])("respects an authority's limit $limit with $names", async ({ limit, names, subject = "", state }) => {
    const key = ["ec", "-pkeyopt", "ec_paramgen_curve:prime256v1"];
    const extensions = [...MAIL_CA, `nameConstraints=critical,${limit}`];
    const limited = partners.certificate("limited", {
      subject: "/CN=Limited",
      extensions,
      issuer: "ca",
      key,
    });
    partners.certificate("theirs", {
      subject: `/CN=Alice${subject}`,
      extensions: [`subjectAltName=${names}`],
      issuer: "limited",
    });
    expect((await forged(signerOf("theirs", [limited])))[0]).toBe(state ?? "unknown-signer");
  });

  it("is trusted only for an address that the certificate names", async () => {
    partners.certificate("device", { subject: "/CN=Printer 7", issuer: "ca" });
    const device = signerOf("device");
    expect(await forged(device)).toEqual(["unknown-signer", "no-address"]);
    const own = { trustedPems: [ca], fromEmail: "alice@example.org", ownPems: [device.certPem] };
    const mine = await unwrapSmime(await signMessage(message, device), { keys: [], trust: own });
    expect(mine!.signature!.state).toBe("valid");

    const international = "otherName=1.3.6.1.5.5.7.8.9;FORMAT:UTF8,UTF8:jörg@example.org";
    const extensions = ["subjectAltName=@names", "[names]", international];
    partners.certificate("abroad", { subject: "/CN=Jörg", extensions, issuer: "ca" });
    const signed = await signMessage(message, signerOf("abroad"));
    expect(await verdict(signed, "jörg@example.org")).toEqual(["valid", null]);
    expect(await verdict(signed)).toEqual(["invalid", "from-mismatch"]);
  });

  it("is not trusted from a certificate that another person issued", async () => {
    const subject = "/CN=Boss/emailAddress=alice@example.org";
    partners.certificate("boss", { subject, extensions: FOR_MAIL, issuer: "alice" });
    expect(await forged(signerOf("boss", [alice.certPem, ...alice.chainPems]))).toEqual([
      "unknown-signer",
      "untrusted-chain",
    ]);
  });

  it("is trusted when its authority was renewed with the same key", async () => {
    const renewal = ["-in", "ca.csr", "-extfile", "ca.ext", "-signkey", "ca.key", "-days", "1"];
    partners.openssl("x509", "-req", ...renewal, "-out", "former.pem");
    const former = partners.read("former.pem").toString();
    const signed = await signMessage(message, alice);
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 24 * 3600_000 });
    try {
      const trust = { trustedPems: [former, ca], fromEmail: null };
      const result = await unwrapSmime(signed, { keys: [], trust });
      expect(result!.signature).toMatchObject({ state: "valid" });
    } finally {
      vi.useRealTimers();
    }
  });

  it("with embedded text does not vouch for the text beside it", async () => {
    partners.write("inner.txt", "Content-Type: text/plain\r\n\r\nan old promise\r\n");
    const signer = ["-signer", "alice.pem", "-inkey", "alice.key", "-certfile", "between.pem"];
    partners.openssl(
      "cms",
      "-sign",
      "-nodetach",
      "-in",
      "inner.txt",
      "-outform",
      "DER",
      "-out",
      "old.der",
      ...signer,
    );
    const result = await verifySignature(partners.read("old.der"), Buffer.from("a new promise"), {
      trustedPems: [ca],
      fromEmail: null,
    });
    expect(result).toMatchObject({ state: "invalid", reason: "signature-mismatch" });
  });
});
