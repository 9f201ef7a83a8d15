import { lazy, type ReactNode, Suspense } from "react";
import { useStore } from "../store/store";
import { ErrorBoundary } from "../ui/Boundary";

/**
 * The places where plug-ins appear in other screens. A build without plug-ins loads and draws none of this.
 */

const Layer = lazy(async () => ({ default: (await import("./PluginLayer")).PluginLayer }));
const Sidebar = lazy(async () => ({ default: (await import("./surfaces/Sidebar")).Sidebar }));
const MessageActions = lazy(async () => ({
  default: (await import("./surfaces/MessageActions")).MessageActions,
}));
const ComposeButtons = lazy(async () => ({
  default: (await import("./surfaces/ComposeButtons")).ComposeButtons,
}));

function Place({ children }: { children: ReactNode }) {
  const isOn = useStore((state) => state.features.plugins);
  if (!isOn) return null;
  return (
    <ErrorBoundary silent>
      <Suspense>{children}</Suspense>
    </ErrorBoundary>
  );
}

/** Runs the plug-ins, whatever the window shows. */
export const PluginLayer = () => (
  <Place>
    <Layer />
  </Place>
);

/** Beside the open message. */
export const PluginSidebar = () => (
  <Place>
    <Sidebar />
  </Place>
);

/** At the end of the open message's toolbar. */
export const PluginMessageActions = (props: { messageId: string }) => (
  <Place>
    <MessageActions {...props} />
  </Place>
);

/** Among the tools of a compose window. */
export const PluginComposeButtons = (props: { draftId: string }) => (
  <Place>
    <ComposeButtons {...props} />
  </Place>
);
