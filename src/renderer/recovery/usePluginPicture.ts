import { useEffect, useState } from "react";
import { pluginIdOf } from "../../common/plugins/address";
import { drawInTurn, mark, painted } from "./drawing";

/** Pictures that have been painted once without harm. */
const harmless = new Set<string>();

/** Whether a picture may be shown yet. One from a plug-in waits for its turn, so that a hang can be traced to it. */
export function usePluginPicture(address = ""): boolean {
  const [due, setDue] = useState("");
  const id = pluginIdOf(address);
  useEffect(() => {
    if (id === null) return;
    if (harmless.has(address)) return setDue(address);
    let isWanted = true;
    void drawInTurn(async () => {
      if (!isWanted) return;
      const done = mark("changing", { kind: "plugin", id });
      // The picture's own element deals with a failure.
      await Object.assign(new Image(), { src: address })
        .decode()
        .catch(() => {});
      setDue(address);
      await painted();
      done();
      if (isWanted) harmless.add(address);
    });
    return () => {
      isWanted = false;
    };
  }, [id, address]);
  return id === null || due === address || harmless.has(address);
}
