import type { EngineContext } from "./context";
import type { Feature } from "./feature";

export function settingsFeature(context: EngineContext) {
  const { store } = context;
  return {
    requests: {
      settings: {
        get: () => store.getSettings(),
        set(patch) {
          const before = store.getSettings();
          const after = store.setSettings(patch);
          context.notifyServices("onSettingsChanged", after, before);
          // A service may have adjusted them in response.
          return store.getSettings();
        },
      },
    },
  } satisfies Feature;
}
