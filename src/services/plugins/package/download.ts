import { Refusal } from "../../../common/codedError";
import { ResponseTooLarge, readBytes } from "../../../core/readResponse";

const PACKAGE_BYTES_MAX = 50 * 1024 * 1024;
const TIMEOUT_MS = 120_000;

/** Downloads a package from the registry, reading no more than the maximum package size. */
export async function downloadPackage(url: string): Promise<Buffer> {
  try {
    const response = await fetch(url, { redirect: "error", signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (!response.ok) throw new Refusal("download-failed", String(response.status));
    return await readBytes(response, PACKAGE_BYTES_MAX);
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (error instanceof ResponseTooLarge) {
      throw new Refusal("invalid-package", "the download is larger than 50 MB");
    }
    throw new Refusal("download-failed", "offline");
  }
}
