import { useCallback, useEffect, useState } from "react";
import type { SecuritySnapshot } from "../../../common/records/security";
import { showFailure } from "../../toasts/showFailure";
import { AppLockSection } from "./AppLockSection";
import { CertificatesSection } from "./CertificatesSection";
import { KeysSection } from "./KeysSection";
import { PrivacySection } from "./PrivacySection";

/** The user's and other people's keys, and the app lock. */
export function SecurityPage() {
  const [snapshot, setSnapshot] = useState<SecuritySnapshot | null>(null);
  const refresh = useCallback(() => mail.security.snapshot().then(setSnapshot, showFailure), []);
  useEffect(() => {
    void refresh();
    return mail.on("security:changed", () => void refresh());
  }, [refresh]);
  if (!snapshot) return null;
  return (
    <>
      <CertificatesSection lists={snapshot.smime} />
      <KeysSection keys={snapshot.pgp.keys} />
      <AppLockSection />
      <PrivacySection configured={snapshot.telemetry.configured} />
    </>
  );
}
