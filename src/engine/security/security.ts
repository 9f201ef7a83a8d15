import { open, readFile } from "node:fs/promises";
import type { UpdateStatus } from "../../common/records/updates";
import type { EngineContext } from "../context";
import type { Feature } from "../feature";

/** Information that the security page shows besides the keys and the lock. */
interface UpdateStatusSource {
  updateStatus(): UpdateStatus;
}

/** Only the owner may read a private key, even when it overwrites a file that others could read. */
async function writeExport(path: string, armored: string, isSecret: boolean): Promise<void> {
  const file = await open(path, "w", isSecret ? 0o600 : 0o644);
  try {
    if (isSecret) await file.chmod(0o600);
    await file.writeFile(armored);
  } finally {
    await file.close();
  }
}

/**
 * Keys, certificates and the app lock, with their file dialogs. Changes that can affect an identity notify the
 * window that the accounts have changed.
 */
export function securityFeature(context: EngineContext, { updateStatus }: UpdateStatusSource) {
  const { store, emit, deps } = context;
  const { security, telemetry, lock, desktop } = deps;

  const pick = async (name: string, extensions: string[]) =>
    (await desktop.dialogs.chooseFiles({ filters: [{ name, extensions }] }))[0] ?? null;

  async function runAndAnnounce<T>(work: T | Promise<T>, feature?: string): Promise<T> {
    const result = await work;
    emit("accounts:changed", {});
    if (feature) telemetry?.track(feature);
    return result;
  }

  return {
    requests: {
      security: {
        snapshot: async () => ({
          lock: await lock.state(),
          smime: security.listCertificates(),
          pgp: { keys: security.listPgpKeys() },
          update: updateStatus(),
          telemetry: { configured: telemetry?.isConfigured ?? false },
        }),

        smimePickFile: () => pick("PKCS#12 certificate", ["p12", "pfx"]),
        smimeImport: async ({ identityEmail, path, password }) =>
          runAndAnnounce(security.importPkcs12(path, password, identityEmail), "smime.import"),
        async smimeImportCa() {
          const path = await pick("Certificate", ["pem", "crt", "cer", "der"]);
          return path ? security.importCa(path) : [];
        },
        smimeRemove: async (fingerprint) => runAndAnnounce(security.removeCertificate(fingerprint)),

        pgpGenerate: ({ identityEmail, name, passphrase }) =>
          runAndAnnounce(security.generatePgp(identityEmail, name, passphrase), "pgp.generate"),
        async pgpImport({ armored, passphrase }) {
          let text = armored?.trim() ?? "";
          if (text === "") {
            const path = await pick("OpenPGP key", ["asc", "gpg", "pgp", "key", "txt"]);
            if (!path) return [];
            text = await security.readPgpFile(await readFile(path));
          }
          return runAndAnnounce(security.importPgp(text, passphrase ?? null));
        },
        pgpConfirm: (fingerprint, emails) => security.confirmPgpAddresses(fingerprint, emails),
        async pgpExport({ fingerprint, includePrivate }) {
          const armored = await security.exportPgp(fingerprint, includePrivate);
          if (!armored) return null;
          const name = `${fingerprint.slice(-16)}${includePrivate ? "-SECRET" : ""}.asc`;
          const path = await context.chooseSavePath({ name });
          if (path) await writeExport(path, armored, includePrivate);
          return path;
        },
        pgpSetTrust: (fingerprint, trust) => security.setPgpTrust(fingerprint, trust),
        pgpRemove: async (fingerprint) => runAndAnnounce(security.removePgp(fingerprint)),
        pgpLookup: (email) => security.lookupPgp(email),
        pgpImportCandidate: (candidate) => security.importCandidate(candidate),
        capabilities: (identityEmail, recipients) => security.capabilities(identityEmail, recipients),
        /** Reads a message again, since its key may now be available. */
        async reprocess(messageId) {
          const message = store.getMessage(messageId);
          if (message) await context.worker(message.accountId).fetchBody(messageId);
        },

        lockState: () => lock.state(),
        lock: () => lock.lock(),
        unlockPin: (pin) => lock.unlockPin(pin),
        unlockHello: () => lock.unlockHello(),
        setPin: ({ pin, current }) => lock.setPin(pin, current),
        clearPin: (current) => lock.clearPin(current),

        rendererError(report) {
          console.error("[window]", report);
          telemetry?.reportWindowError(report);
        },
      },
    },
  } satisfies Feature;
}
