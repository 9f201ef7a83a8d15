import { useEffect, useState } from "react";

/** Whether the tracking service has answered. True until the core has said otherwise, so that no warning flashes. */
export function useTrackingReady(): boolean {
  const [ready, setReady] = useState(true);
  useEffect(() => {
    // Fails while the app is locked, when the result isn't shown anyway.
    mail.tracking.isReady().then(setReady, () => {});
    return mail.on("tracking:ready", ({ isReady }) => setReady(isReady));
  }, []);
  return ready;
}
