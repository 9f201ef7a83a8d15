import type { SecurityOutcome } from "../../common/records/security";
import { isSigned } from "./alteredText";
import { parseAutocrypt } from "./autocrypt";
import type { CertificateInfo } from "./certificates";
import { detectPgp, detectSmime } from "./detect";
import { asBuffer, headerValue } from "./entity";
import { isIssuedTo } from "./isIssuedTo";
import type { DesktopKeyring, HarvestMaterial } from "./keyRing";
import type { MailCrypto } from "./mailCrypto";
import type { PgpLayerResult } from "./pgp";
import type { SmimeLayerResult } from "./smime";

export interface InboundContext {
  /** The sender as the store knows it. */
  fromEmail: string | null;
  /** The mail failed the sender check or is spam: no key or certificate is taken from it. */
  mayBeForged?: boolean;
}

export interface UnwrappedMessage {
  raw: Buffer;
  security: SecurityOutcome;
}

const LAYERS_MAX = 3;

/**
 * Removes signing and encryption, layer by layer. Null for a message that has neither. The key ring is the program's
 * own, not the desktop's.
 */
export async function unwrapInbound(
  received: Uint8Array,
  keyring: DesktopKeyring,
  context: InboundContext,
  crypto: MailCrypto,
): Promise<UnwrappedMessage | null> {
  const fromEmail = context.fromEmail?.toLowerCase() ?? null;
  const keyOwner = context.mayBeForged ? null : fromEmail;
  let raw = received;
  let security: SecurityOutcome | null = null;
  let hasTraces: boolean | undefined;
  for (let layers = 0; layers < LAYERS_MAX; layers += 1) {
    const layer = await unwrapLayer(raw, keyring, fromEmail, crypto);
    if (!layer) break;
    security = addLayer(security, layer, fromEmail);
    raw = layer.result.raw;
    if (layer.kind === "smime" && layer.result.hasTracesOfChange !== undefined)
      hasTraces ||= layer.result.hasTracesOfChange;
    if (layer.kind === "smime") await harvestSigner(layer.result, keyring, keyOwner);
    if (layer.result.error !== null || layer.result.signature || isInline(layer)) break;
  }
  await harvestAutocrypt(received, keyring, keyOwner);
  if (security && hasTraces !== undefined) security.mayBeAltered = hasTraces && !isSigned(security);
  return security && { raw: asBuffer(raw), security };
}

/**
 * The verdict for a message that is shown as it came because its unwrapped content can't be parsed. No signature covers
 * the wrapper, and nothing in it was decrypted.
 */
export function wrapperVerdict({ kind, signature, encrypted }: SecurityOutcome): SecurityOutcome {
  return {
    kind,
    signature: signature === "none" ? "none" : "invalid",
    signer: null,
    signedAt: null,
    encrypted,
    decrypted: false,
    reason: "unreadable-content",
  };
}

type Layer = { kind: "smime"; result: SmimeLayerResult } | { kind: "pgp"; result: PgpLayerResult };

async function unwrapLayer(
  raw: Uint8Array,
  keyring: DesktopKeyring,
  fromEmail: string | null,
  crypto: MailCrypto,
): Promise<Layer | null> {
  if (detectSmime(raw)) {
    const ownPems = fromEmail ? keyring.smimeOwnPems(fromEmail) : [];
    const trust = { trustedPems: await keyring.smimeTrustedPems(), fromEmail, ownPems };
    const result = await crypto.unwrapSmime(raw, { keys: await keyring.smimeDecryptionKeys(), trust });
    return result && { kind: "smime", result };
  }
  if (detectPgp(raw)) {
    const publicKeys = fromEmail ? await keyring.pgpVerificationKeysFor(fromEmail) : [];
    const result = await crypto.unwrapPgp(raw, {
      keys: await keyring.pgpDecryptionKeys(),
      publicKeys,
      fromEmail,
    });
    return result && { kind: "pgp", result };
  }
  return null;
}

function isInline(layer: Layer): boolean {
  return layer.kind === "pgp" && layer.result.inline;
}

function addLayer(outer: SecurityOutcome | null, layer: Layer, fromEmail: string | null): SecurityOutcome {
  const { encrypted, error, signature } = layer.result;
  return {
    kind: layer.kind,
    signature: signature?.state ?? "none",
    signer: signerOf(layer, fromEmail),
    signedAt: signature?.signedAt ?? null,
    encrypted: encrypted || (outer?.encrypted ?? false),
    decrypted: (encrypted && error === null) || (outer?.decrypted ?? false),
    reason: signature?.reason ?? error,
    ...(layer.kind === "pgp" &&
      layer.result.inline && { inline: true, surroundings: readableSurroundings(outer, layer.result) }),
  };
}

/** The text around the block, which an answer quotes. If an outer layer was encrypted, it is as secret as the block. */
function readableSurroundings(outer: SecurityOutcome | null, { surroundings }: PgpLayerResult) {
  if (!surroundings) return null;
  return outer?.decrypted ? { before: "", after: "" } : surroundings;
}

function signerOf(layer: Layer, fromEmail: string | null): SecurityOutcome["signer"] {
  if (layer.kind === "smime") {
    const signer = layer.result.signature?.signer;
    if (!signer) return null;
    return {
      email: signerAddress(signer, fromEmail) ?? "",
      name: commonName(signer),
      fingerprint: signer.fingerprint,
    };
  }
  const { fingerprint, signer } = layer.result.signature ?? {};
  if (!fingerprint) return null;
  return { email: signer?.email ?? fromEmail ?? "", name: signer?.name ?? "", fingerprint };
}

/** Uses only addresses that the certificate names: anybody can write any address into a mail's header. */
function signerAddress(signer: CertificateInfo, fromEmail: string | null): string | undefined {
  return fromEmail && isIssuedTo(signer, fromEmail) ? fromEmail : signer.emails[0];
}

function commonName({ subject }: CertificateInfo): string {
  return /CN=((?:\\.|[^,\\])*)/.exec(subject)?.[1]?.replace(/\\(.)/g, "$1").trim() ?? "";
}

async function harvestSigner(
  { signature }: SmimeLayerResult,
  keyring: DesktopKeyring,
  fromEmail: string | null,
) {
  if (!fromEmail || !signature?.signer || signature.state === "invalid") return;
  const { pem } = signature.signer;
  await offerToKeyring(keyring, {
    kind: "smime-cert",
    email: fromEmail,
    pem,
    verified: signature.state === "valid",
  });
}

async function harvestAutocrypt(received: Uint8Array, keyring: DesktopKeyring, fromEmail: string | null) {
  const header = parseAutocrypt(headerValue(received, "Autocrypt"));
  if (!header || fromEmail !== header.addr) return;
  await offerToKeyring(keyring, { kind: "autocrypt", email: header.addr, header });
}

/** The key ring decides whether to store a key that came with the mail. Its failure must not withhold the mail. */
async function offerToKeyring(keyring: DesktopKeyring, material: HarvestMaterial): Promise<void> {
  await keyring.onHarvest(material).catch(() => undefined);
}
