import type { IntroStatus, WhatsNewStatus } from "../../common/records/shell";
import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { mergeSeen, validSeen } from "./seenNews";

/** Raising this shows every user the tour again. */
const INTRO_VERSION = 1;

// Keys in the store.
const INTRO_SEEN = "intro.seen";
/** Which heading the tour has: "Welcome", or "What's new" for people who used an earlier version. */
const INTRO_VARIANT = `intro.variant:${INTRO_VERSION}`;
const INSTALL = "whatsNew.install";
const NEWS_SEEN = "whatsNew.seen";

/** Remembers what the user has been shown: the welcome tour, and what is new since the last version. */
export function introductionFeature({ store, deps }: EngineContext) {
  const { isTestDriven = false, testOverrides = {} } = deps;
  const isIntroOff = isTestDriven && !testOverrides.showIntro;
  const isNewsOff = isTestDriven && !testOverrides.showWhatsNew;
  const hasAccount = () => store.listAccounts().length > 0;
  const seenIntroVersion = () => store.getKv(INTRO_SEEN, 0);
  const newsSeen = () => validSeen(store.getKv<unknown>(NEWS_SEEN, null));
  const decideOnce = (key: string, value: string) => {
    if (store.getKv<string | null>(key, null) === null) store.setKv(key, value);
  };

  // Decided at the first start, while it is still possible to tell whether the program was used before.
  if (!isIntroOff && seenIntroVersion() < INTRO_VERSION) {
    decideOnce(INTRO_VARIANT, hasAccount() ? "whatsnew" : "welcome");
  }
  decideOnce(INSTALL, hasAccount() || seenIntroVersion() > 0 ? "upgrade" : "fresh");
  const newsSeenInTest = isTestDriven && validSeen({ version: testOverrides.whatsNewSeen });
  if (newsSeenInTest) store.setKv(NEWS_SEEN, newsSeenInTest);

  return {
    requests: {
      intro: {
        status: (): IntroStatus => ({
          show: !isIntroOff && seenIntroVersion() < INTRO_VERSION && hasAccount(),
          variant: store.getKv<IntroStatus["variant"]>(INTRO_VARIANT, "welcome"),
        }),
        done() {
          if (!isIntroOff) store.setKv(INTRO_SEEN, INTRO_VERSION);
        },
      },
      whatsNew: {
        status: (): WhatsNewStatus => ({
          suppressed: isNewsOff,
          seen: newsSeen(),
          install: store.getKv<string>(INSTALL, "fresh") === "upgrade" ? "upgrade" : "fresh",
        }),
        save(next) {
          const seen = validSeen(next);
          if (seen && !isNewsOff) store.setKv(NEWS_SEEN, mergeSeen(newsSeen(), seen));
        },
      },
    },
  } satisfies Feature;
}
