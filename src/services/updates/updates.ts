import { readFileSync } from "node:fs";
import { join } from "node:path";
import { errorText } from "../../common/errors";
import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { UpdateFeed } from "./updateFeed";
import { type PendingLetters, Updater, type UpdaterOptions } from "./updater";
import { UpdateScheduler } from "./updateScheduler";

/** The maker signs the feed's offers with the matching private key. */
const MAKERS_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAUdp9jyb+aYceTjq3HQ+Oy8/xmuDaf9fhsQOZBgsvOL4=
-----END PUBLIC KEY-----
`;

export function updatesFeature(context: EngineContext, letters: PendingLetters) {
  const options = optionsFor(context);
  const updater = new Updater(context, letters, options);
  const { feed, pollMs } = options;
  const updateStatus = () => updater.getStatus();
  const feature = {
    services: feed ? [updater, new UpdateScheduler(context, updater, feed, pollMs)] : [updater],
    requests: {
      security: {
        updateStatus,
        updateCheck: () => updater.checkForUser(),
        updateDownload: () => updater.download(),
        updateInstall: (options) => updater.install(options?.sendNow === true),
        updateLater: (version) => updater.postpone(String(version)),
      },
    },
  } satisfies Feature;
  return { ...feature, updateStatus };
}

function optionsFor({ deps, paths }: EngineContext): UpdaterOptions & { pollMs?: number | undefined } {
  const { updates } = deps.makerServices ?? {};
  const canActAutomatically = !deps.isTestDriven || updates?.isCustomFeed === true;
  if (!updates) return { feed: null, canActAutomatically };
  const { feedUrl, keyFile, pollMs, remindMs, testInstallLog } = updates;
  try {
    const key = keyFile ? readFileSync(keyFile, "utf8") : MAKERS_KEY;
    const feed = new UpdateFeed(feedUrl, key, join(paths.userData, "updates"));
    return { feed, canActAutomatically, pollMs, remindMs, testInstallLog };
  } catch (error) {
    return { feed: null, failure: errorText(error), canActAutomatically };
  }
}
