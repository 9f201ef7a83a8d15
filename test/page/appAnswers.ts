import type { AppSettings } from "../../src/common/records/settings";
import type { Answers, FakeCore } from "./fakeCore";

/** Settings, the app lock, and what the page asks about the program itself. */
export function appAnswers(core: FakeCore) {
  const { box } = core;
  return {
    settings: {
      get: () => core.settings,
      set: (patch: Partial<AppSettings>) => {
        core.settings = { ...core.settings, ...patch };
        return core.settings;
      },
    },
    shell: {
      features: () => ({ plugins: false }),
      appVersion: () => "0.1.21",
      openExternal: () => {},
      trustSender: () => {},
      copyCode: () => core.emit("code:copied", {}),
    },
    cleanup: { status: () => Object.fromEntries(box.accounts.map(({ id }) => [id, "off"])) },
    risk: { known: () => ["suda@riverside.example", "jonas@bergundsohn.example"] },
    sorting: {
      status: () => ({ phase: "idle", done: 0, total: 0, counts: {}, screen: false, summary: null }),
      ack: () => {},
      background: () => {},
    },
    attachments: { dataUrl: () => PICTURE, open: () => {}, preview: () => "external", saveAs: () => null },
    calendar: { response: () => null },
    reports: {
      status: () => ({ pending: [], sent: [] }),
      capture: () => null,
      discard: () => {},
    },
    appearance: { apply: () => ({ supported: false, osReducedTransparency: false, applied: "none" }) },
    security: {
      lockState: () => ({
        locked: core.locked,
        pinSet: true,
        helloAvailable: false,
        retryAfter: 0,
      }),
      unlockPin: (pin: string) => {
        if (pin !== "1234") return false;
        core.locked = false;
        core.emit("lock:changed", { locked: false });
        return true;
      },
      lock: () => {
        core.locked = true;
        core.emit("lock:changed", { locked: true });
      },
      rendererError: (report: { message?: string; stack?: string }) => {
        console.error(`reported: ${report.message}\n${report.stack ?? ""}`);
      },
      updateStatus: () => ({
        state: "idle",
        version: null,
        progress: null,
        error: null,
        feedUrl: null,
        checkedAt: null,
        currentVersion: "0.1.21",
        auto: false,
        prompt: { enabled: false, dismissed: null, requested: null },
        channel: "stable",
        important: null,
      }),
    },
    intro: { status: () => ({ show: false, variant: "welcome" }) },
    whatsNew: { status: () => ({ suppressed: true, seen: null, install: "fresh" }) },
    ai: { indexStatus: () => ({ enabled: false, running: false, indexed: 0, total: 0 }) },
  } satisfies Answers;
}

const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="480" height="320"><rect width="480" height="320" fill="#cfe4f7"/><path d="M0 250 140 130l90 80 110-120 140 160v70H0Z" fill="#5b9bd5"/><circle cx="380" cy="70" r="34" fill="#f5b83d"/></svg>',
)}`;
