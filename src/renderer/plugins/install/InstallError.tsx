import { Banner } from "../../ui/Banner";
import { usePluginStore } from "../pluginStore";

/** Shows why the last attempt failed, until the next one starts. */
export function InstallError() {
  const installError = usePluginStore((state) => state.installError);
  if (!installError) return null;
  return (
    <Banner tone="danger">
      <p role="alert" className="whitespace-pre-line">
        {installError}
      </p>
    </Banner>
  );
}
