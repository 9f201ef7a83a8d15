import { base64 } from "../../../bridge/base64";

export const blobToDataUrl = async (blob: Blob): Promise<string> =>
  `data:${blob.type};base64,${base64.encode(new Uint8Array(await blob.arrayBuffer()))}`;

/** The file in a base64 data URL; null for any other text. */
export function dataUrlToBlob(dataUrl: string): Blob | null {
  const [, type, content] = /^data:([^;,]+);base64,(.+)$/s.exec(dataUrl) ?? [];
  return type && content ? new Blob([base64.decode(content)], { type }) : null;
}
