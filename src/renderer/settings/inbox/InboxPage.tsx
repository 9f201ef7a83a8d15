import { BlockedSenders } from "./BlockedSenders";
import { InboxTabs } from "./InboxTabs";
import { LabelsEditor } from "./LabelsEditor";
import { SenderRules } from "./SenderRules";

/** Settings for the inbox. `SenderRules` lists the senders whose mail always goes to the same tab. */
export function InboxPage() {
  return (
    <>
      <InboxTabs />
      <SenderRules />
      <LabelsEditor />
      <BlockedSenders />
    </>
  );
}
