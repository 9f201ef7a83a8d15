import { useEffect, useState } from "react";
import { normalizeContentId } from "../../common/html/shownPictures";
import { keepNewest } from "../../common/keepNewest";
import type { Attachment } from "../../common/records/messages";
import { isPictureBombUrl } from "../mailHtml/pictureBombs";
import { showResponse } from "../ui/showResponse";

/** Each picture takes up to 13 MB as text. Keep enough for going back and forth, not a whole day's worth. */
const CACHED_MAX = 24;

const requests = new Map<string, Promise<string | null>>();

/** An attachment as a data URL, or null if it is unavailable. All callers share one request. */
function attachmentDataUrl(id: string): Promise<string | null> {
  const known = requests.get(id);
  requests.delete(id);
  const request = known ?? fetchDataUrl(id);
  requests.set(id, request);
  if (!known) {
    // Don't cache a failure: the request may succeed once the network is back.
    const forget = (url: string | null) => url ?? (requests.get(id) === request && requests.delete(id));
    request.then(forget, () => forget(null));
    keepNewest(requests, CACHED_MAX);
  }
  return request.catch(() => null);
}

async function fetchDataUrl(id: string): Promise<string | null> {
  const url = await mail.attachments.dataUrl(id);
  return url && !isPictureBombUrl(url) ? url : null;
}

/** Fetches a mail's inline pictures, by content id. Stops early once `isWanted` returns false. */
export async function fetchInlinePictures(
  attachments: Attachment[],
  isWanted: () => boolean,
): Promise<ReadonlyMap<string, string>> {
  const pictures = new Map<string, string>();
  for (const { id, isInline, contentId } of attachments) {
    const url = isInline && contentId && isWanted() && (await attachmentDataUrl(id));
    if (url) pictures.set(normalizeContentId(contentId), url);
  }
  return pictures;
}

/** Like `useDataUrl`, but a file that fails to draw as a picture also counts as unavailable. */
export function useAttachmentPicture(id: string | undefined) {
  const { url, loading } = useDataUrl(id);
  const [brokenId, setBrokenId] = useState<string>();
  return { url: brokenId === id ? null : url, loading, onError: () => setBrokenId(id) };
}

/** Loads an attachment as a data URL; null while it loads, and if it is unavailable. */
export function useDataUrl(id: string | undefined): { url: string | null; loading: boolean } {
  const [response, setResponse] = useState<{ id: string; url: string | null }>();
  useEffect(() => {
    if (!id) return;
    return showResponse(attachmentDataUrl(id), (url) => setResponse({ id, url }));
  }, [id]);
  const isLoaded = id !== undefined && response?.id === id;
  return { url: isLoaded ? response.url : null, loading: id !== undefined && !isLoaded };
}
