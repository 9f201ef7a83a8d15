import { useEffect, useState } from "react";

/** Whether the tracking service has answered. True until the core has said otherwise, so that no warning flashes. */
export function useTrackingReady(): boolean {
  const [ready, setReady] = useState(true);
  useEffect(() => {
    // Refused behind the app lock, where nothing shows it.
    mail.tracking.isReady().then(setReady, () => {});
    return mail.on("tracking:ready", ({ isReady }) => setReady(isReady));
  }, []);
  return ready;
}
