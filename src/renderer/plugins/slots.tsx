import { type ReactNode, Suspense } from "react";
import { useStore } from "../store/store";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { lazyComponent } from "../ui/lazyComponent";

/**
 * The places where plug-ins appear in other screens. A build without plug-ins loads and draws none of this.
 */

const Layer = lazyComponent(async () => (await import("./PluginLayer")).PluginLayer);
const Sidebar = lazyComponent(async () => (await import("./surfaces/PluginSidebarPanel")).PluginSidebarPanel);
const MessageActions = lazyComponent(async () => (await import("./surfaces/MessageActions")).MessageActions);
const ComposeButtons = lazyComponent(async () => (await import("./surfaces/ComposeButtons")).ComposeButtons);

function Slot({ children }: { children: ReactNode }) {
  const isOn = useStore((state) => state.features.plugins);
  if (!isOn) return null;
  return (
    <ErrorBoundary hidesErrors>
      <Suspense>{children}</Suspense>
    </ErrorBoundary>
  );
}

/** Runs the plug-ins, whatever the window shows. */
export const PluginLayer = () => (
  <Slot>
    <Layer />
  </Slot>
);

/** Beside the open message. */
export const PluginSidebar = () => (
  <Slot>
    <Sidebar />
  </Slot>
);

/** At the end of the open message's toolbar. */
export const PluginMessageActions = (props: { messageId: string }) => (
  <Slot>
    <MessageActions {...props} />
  </Slot>
);

/** Among the tools of a compose window. */
export const PluginComposeButtons = (props: { draftId: string }) => (
  <Slot>
    <ComposeButtons {...props} />
  </Slot>
);
