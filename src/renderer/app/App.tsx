import { Suspense, useEffect } from "react";
import { ShortcutHelp } from "../actions/ShortcutHelp";
import { ComposerRow } from "../compose/ComposerRow";
import { FeatureRequestDialog } from "../feedback/FeatureRequestDialog";
import { ReportSheet } from "../feedback/ReportSheet";
import { useT } from "../i18n/useT";
import { Announcements } from "../list/Announcements";
import { BlockSheet } from "../list/BlockSheet";
import { ForeverSheet } from "../list/ForeverSheet";
import { MessageMenu } from "../messageMenu/MessageMenu";
import { CommandPalette } from "../palette/CommandPalette";
import { PluginLayer } from "../plugins/slots";
import { SetupWizard } from "../setup/SetupWizard";
import { Sidebar } from "../sidebar/Sidebar";
import { SnoozeDialog } from "../snooze/SnoozeDialog";
import { SortingScreen } from "../status/SortingScreen";
import { useStore } from "../store/store";
import { Toast } from "../toasts/Toast";
import { TrackingPanel } from "../tracking/TrackingPanel";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { lazyComponent } from "../ui/lazyComponent";
import { TooltipLayer } from "../ui/TooltipLayer";
import { AutomaticDialogs } from "./AutomaticDialogs";
import { EditingMenu } from "./EditingMenu";
import { EmptyState } from "./EmptyState";
import { MailArea } from "./MailArea";
import { useShortcuts } from "./useShortcuts";

const Settings = lazyComponent(async () => (await import("../settings/Settings")).Settings);
const AiPage = lazyComponent(async () => (await import("../ai/page/AiPage")).AiPage);
const AskInbox = lazyComponent(async () => (await import("../ai/ask/AskInbox")).AskInbox);
const FollowUps = lazyComponent(async () => (await import("../ai/followUps/FollowUps")).FollowUps);

export function App() {
  const t = useT();
  const booted = useStore((state) => state.booted);
  const failure = useStore((state) => state.bootFailure);
  useShortcuts();

  if (booted) return <Shell />;
  return (
    <p className="selectable mx-auto grid h-full max-w-lg place-items-center text-sm text-muted">
      {failure ?? t("app.starting")}
    </p>
  );
}

function Shell() {
  const isWizardOpen = useStore((state) => state.showWizard);
  const locked = useStore((state) => state.locked);
  const route = useStore((state) => state.route);
  // A screen that was opened from the palette has replaced whatever had the focus.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each screen has its own row in the sidebar
  useEffect(() => {
    if (document.activeElement === document.body)
      document.querySelector<HTMLElement>("[aria-current=page]")?.focus();
  }, [route]);
  return (
    <>
      <div className="flex h-full" inert={isWizardOpen || locked}>
        <GuardedSidebar />
        <main className="my-2 mr-2 flex min-w-0 flex-1 overflow-hidden rounded-xl border bg-surface shadow-raised">
          <ErrorBoundary resetKey={route}>
            <Suspense>
              <Screen />
            </Suspense>
          </ErrorBoundary>
        </main>
      </div>
      <div inert={isWizardOpen || locked}>
        <ComposerRow />
      </div>
      {OVERLAYS.map((Overlay, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <ErrorBoundary key={position} resetKey={route} hidesErrors>
          <Overlay />
        </ErrorBoundary>
      ))}
    </>
  );
}

/** Each overlay decides whether it shows anything. Within a stacking level, later entries are on top. */
const OVERLAYS = [
  SnoozeDialog,
  BlockSheet,
  ForeverSheet,
  ReportSheet,
  FeatureRequestDialog,
  FirstSteps,
  AutomaticDialogs,
  ShortcutHelp,
  PluginLayer,
  Notices,
  EditingMenu,
  CommandPalette,
  TooltipLayer,
];

/** Mounted before any notice appears, so that dialogs don't hide this region from screen readers. */
function Notices() {
  return (
    <div aria-live="polite">
      <Toast />
    </div>
  );
}

function FirstSteps() {
  const isWizardOpen = useStore((state) => state.showWizard);
  if (!isWizardOpen) return <SortingScreen />;
  return <SetupWizard onClose={() => useStore.getState().setShowWizard(false)} />;
}

function GuardedSidebar() {
  const folders = useStore((state) => state.folders);
  return (
    <ErrorBoundary resetKey={folders} className="w-60 shrink-0">
      <Sidebar />
    </ErrorBoundary>
  );
}

function Screen() {
  const route = useStore((state) => state.route);
  const hasAccount = useStore((state) => state.accounts.length > 0);
  const setShowWizard = useStore((state) => state.setShowWizard);
  switch (route) {
    case "mail":
      if (!hasAccount) return <EmptyState onAdd={() => setShowWizard(true)} />;
      return (
        <>
          <MailArea />
          <Announcements />
          <MessageMenu />
        </>
      );
    case "tracking":
      return <TrackingPanel />;
    case "settings":
      return <Settings />;
    case "ai":
      return <AiPage />;
    case "ask":
      return <AskInbox />;
    case "followups":
      return <FollowUps />;
  }
}
