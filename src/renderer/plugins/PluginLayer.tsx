import { useEffect } from "react";
import { RestoreSheet } from "./account/RestoreSheet";
import { SignInSheet } from "./account/SignInSheet";
import { relayFrameMessages } from "./frames/frameMessages";
import { InstallDialog } from "./install/InstallDialog";
import { usePluginStore } from "./pluginStore";
import { subscribeToPlugins } from "./subscribeToPlugins";
import { BackgroundFrames } from "./surfaces/BackgroundFrames";
import { PluginDialog } from "./surfaces/PluginDialog";
import { useRegisterPluginCommands } from "./useRegisterPluginCommands";

let started = false;

/** Runs the plug-ins, and renders their UI that belongs to no other screen. */
export function PluginLayer() {
  useEffect(() => {
    if (started) return;
    started = true;
    relayFrameMessages();
    subscribeToPlugins();
  }, []);
  useRegisterPluginCommands();

  const { signInSheet, restoreSheet, installPreview, dialog, account } = usePluginStore();
  const offers = account?.signedIn ? account.restore : [];
  return (
    <>
      <BackgroundFrames />
      {dialog && <PluginDialog dialog={dialog} />}
      {installPreview && <InstallDialog preview={installPreview} />}
      {restoreSheet && offers.length > 0 && <RestoreSheet offers={offers} />}
      {signInSheet && <SignInSheet />}
    </>
  );
}
