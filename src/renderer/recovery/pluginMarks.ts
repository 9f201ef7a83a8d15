/** A plug-in's pictures and frames appear one after the other, so that a hang can be traced to one of them. */
import { useEffect, useState } from "react";
import { pluginIdOf } from "../../common/plugins/address";
import { drawInTurn, mark, markUntil } from "./drawing";

/** A plug-in's page loads and draws asynchronously. */
const FRAME_START_MS = 10_000;

/** Pictures that have been painted once without harm. */
const harmless = new Set<string>();

/** Whether a picture may be shown yet. */
export function usePictureTurn(address = ""): boolean {
  const [due, setDue] = useState("");
  const id = pluginIdOf(address);
  useEffect(() => {
    if (id === null) return;
    if (harmless.has(address)) return setDue(address);
    let isWanted = true;
    void drawInTurn(async () => {
      if (!isWanted) return;
      const loaded = Object.assign(new Image(), { src: address }).decode();
      await markUntil(
        { kind: "plugin", id },
        loaded.finally(() => setDue(address)),
      );
      if (isWanted) harmless.add(address);
    });
    return () => {
      isWanted = false;
    };
  }, [id, address]);
  return id === null || due === address || harmless.has(address);
}

/** Whether a frame may load its page yet. One that is never seen needn't wait. */
export function useFrameTurn(id: string, isSeen: boolean): boolean {
  const [isDue, setDue] = useState(!isSeen);
  useEffect(() => {
    if (!isSeen) return;
    const drawn = { kind: "pluginFrame", id } as const;
    const leaving = new AbortController();
    void drawInTurn(() => {
      if (leaving.signal.aborted) return;
      leaving.signal.addEventListener("abort", mark("shown", drawn));
      void markUntil(drawn, new Promise((resolve) => setTimeout(resolve, FRAME_START_MS)));
      setDue(true);
    });
    return () => leaving.abort();
  }, [id, isSeen]);
  return isDue;
}
