import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { anAccount } from "../../../test/fixtures/records";
import { HOUR_MS } from "../../common/time";
import { MailDb } from "../mailDb";
import { certInfo } from "./certificates";
import { KnownCertificates } from "./knownCertificates";
import { mailCrypto } from "./mailCrypto";
import { Partners } from "./testing/partners";

const partners = new Partners();
let db: MailDb;
let certificates: KnownCertificates;

afterAll(() => partners.close());

beforeEach(() => {
  db = new MailDb(":memory:");
  db.upsertAccount(anAccount("me"));
  certificates = new KnownCertificates(db, mailCrypto);
});

describe("a certificate", () => {
  const certificate = (name: string, subject: string) => {
    const pem = partners.certificate(name, { subject });
    return { pem, fingerprint: certInfo(pem).fingerprint };
  };
  const bestCertificate = async (email: string) =>
    (await certificates.encryptionCertificatesFor(email))[0]?.fingerprint;

  it("counts only for an address that it names, in whichever way the domain is written", async () => {
    const device = certificate("device", "/CN=Printer 7");
    expect(await certificates.storeSigner("bob@example.org", device.pem, true)).toBe(false);
    const abroad = certificate("abroad", "/CN=Jo/emailAddress=jo@xn--bcher-kva.example");
    await certificates.storeSigner("jo@bücher.example", abroad.pem, true);
    expect(await bestCertificate("jo@bücher.example")).toBe(abroad.fingerprint);
  });

  it("with a private key comes first among the user's own", async () => {
    const subject = "/CN=Me/emailAddress=me@example.org";
    const [here, elsewhere] = [certificate("here", subject), certificate("elsewhere", subject)];
    await certificates.storeSigner("me@example.org", elsewhere.pem, true);
    const stored = db.getCertificate(elsewhere.fingerprint)!;
    // Otherwise the one that expires last comes first.
    const notAfter = new Date(Date.now() + HOUR_MS).toISOString();
    const own = { kind: "identity", source: "import", hasPrivateKey: true } as const;
    db.upsertCertificate({ ...stored, ...here, ...own, notAfter });
    expect(await bestCertificate("me@example.org")).toBe(here.fingerprint);
  });
});
