import { MessageList } from "../list/MessageList";
import { ReadingPane } from "../reader/ReadingPane";
import { useStore } from "../store/store";
import { classes } from "../ui/classes";

/** The list and the open message, side by side, one above the other, or one at a time. */
export function MailArea() {
  const layout = useStore((state) => state.settings?.readingPane ?? "right");
  const reading = useStore((state) => state.activeId !== null);
  if (layout === "off") return reading ? <ReadingPane /> : <MessageList />;
  return (
    <div className={classes("flex min-h-0 min-w-0 flex-1", layout === "bottom" && "flex-col")}>
      <MessageList />
      <ReadingPane />
    </div>
  );
}
