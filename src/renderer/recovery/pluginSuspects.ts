/** A plug-in's pictures and frames appear one after the other, so that a hang can be traced to one of them. */
import { useEffect, useState } from "react";
import { pluginIdFromUrl } from "../../common/plugins/pluginUrls";
import { addSuspect, queueDrawing, suspectUntil } from "./suspects";

/** How long a plug-in's page may take to load and draw. Until then, it is blamed if the window hangs. */
const FRAME_START_MS = 10_000;

/** Pictures that have been painted once without harm. */
const harmlessUrls = new Set<string>();

/** Whether a picture may be shown yet. */
export function useCanShowPluginPicture(url = ""): boolean {
  const [dueUrl, setDueUrl] = useState("");
  const id = pluginIdFromUrl(url);
  useEffect(() => {
    if (id === null) return;
    if (harmlessUrls.has(url)) return setDueUrl(url);
    let isWanted = true;
    void queueDrawing(async () => {
      if (!isWanted) return;
      const loaded = Object.assign(new Image(), { src: url }).decode();
      await suspectUntil(
        { kind: "plugin", id },
        loaded.finally(() => setDueUrl(url)),
      );
      if (isWanted) harmlessUrls.add(url);
    });
    return () => {
      isWanted = false;
    };
  }, [id, url]);
  return id === null || dueUrl === url || harmlessUrls.has(url);
}

/** Whether a frame may load its page yet. One that is never seen needn't wait. */
export function useCanLoadPluginFrame(id: string, isSeen: boolean): boolean {
  const [isDue, setDue] = useState(!isSeen);
  useEffect(() => {
    if (!isSeen) return;
    const suspect = { kind: "pluginFrame", id } as const;
    const unmounting = new AbortController();
    void queueDrawing(() => {
      if (unmounting.signal.aborted) return;
      // The frame is listed as "shown" until it is removed, and also as "changing" while it loads.
      unmounting.signal.addEventListener("abort", addSuspect("shown", suspect));
      void suspectUntil(suspect, new Promise((resolve) => setTimeout(resolve, FRAME_START_MS)));
      setDue(true);
    });
    return () => unmounting.abort();
  }, [id, isSeen]);
  return isDue;
}
