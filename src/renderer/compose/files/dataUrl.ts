import { base64 } from "../../../bridge/base64";

export function blobToDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error("read failed"));
    reader.readAsDataURL(blob);
  });
}

/** The file in a base64 data URL; null for any other text. */
export function dataUrlToBlob(dataUrl: string): Blob | null {
  const [, type, content] = /^data:([^;,]+);base64,(.+)$/s.exec(dataUrl) ?? [];
  return type && content ? new Blob([base64.decode(content)], { type }) : null;
}
