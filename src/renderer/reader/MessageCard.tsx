import { Moon, Sun } from "lucide-react";
import { useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { useT } from "../i18n/useT";
import { useAccount } from "../people/usePeople";
import { useStore } from "../store/store";
import { isDraftRow } from "../store/views";
import { usePalette } from "../theme/usePalette";
import { Button } from "../ui/Button";
import { Spinner } from "../ui/Spinner";
import { Attachments } from "./Attachments";
import { CardHeader } from "./CardHeader";
import { CardNotices } from "./CardNotices";
import { cleanBody, showing } from "./cleanBody";
import { DraftStrip } from "./DraftStrip";
import type { CleanBody } from "./html/prepareBody";
import type { SuspiciousLink } from "./html/takeOverInput";
import { LinkWarning } from "./LinkWarning";
import { MailFrame } from "./MailFrame";
import { type MessageContent, useMessageContent } from "./useMessageContent";

interface MessageCardProps {
  message: MessageSummary;
  thread: MessageSummary[];
  expanded: boolean;
  focused: boolean;
  onToggle: () => void;
  onFocus: () => void;
  onDiscarded: () => void;
}

/** One message of the open conversation; its body is loaded while the card is open. */
export function MessageCard({
  message,
  thread,
  expanded,
  focused,
  onToggle,
  onFocus,
  onDiscarded,
}: MessageCardProps) {
  const [showImages, setShowImages] = useState(false);
  const content = useMessageContent(message, expanded);
  const clean = useCleanBody(message, thread, content, showImages);
  const isDraft = useStore(({ folders }) => isDraftRow(message, folders));
  return (
    <article
      data-id={message.id}
      data-unread={message.flags.seen ? "0" : "1"}
      data-folded={clean?.quoted ? "1" : "0"}
      onPointerDownCapture={onFocus}
      className="@container scroll-mt-3 overflow-clip rounded-xl border shadow-raised"
    >
      <CardHeader message={message} expanded={expanded} body={content.body} onToggle={onToggle} />
      {isDraft && <DraftStrip message={message} onDiscarded={onDiscarded} />}
      {expanded && (
        <div className="border-t bg-mail-page">
          <CardNotices
            message={message}
            content={content}
            blocked={clean?.blocked ?? 0}
            onShowImages={() => setShowImages(true)}
          />
          <CardBody content={content} clean={clean} focused={focused} onFocus={onFocus} />
          <Attachments attachments={content.attachments} />
        </div>
      )}
    </article>
  );
}

/** The body as its frame shows it. */
function useCleanBody(
  message: MessageSummary,
  thread: MessageSummary[],
  content: MessageContent,
  showImages: boolean,
): CleanBody | null {
  const account = useAccount(message.accountId);
  const settings = useStore((state) => state.settings);
  if (!content.body || content.loading) return null;
  const how = showing(message, thread, content, account, settings);
  return cleanBody(content.body, showImages ? { ...how, remotePictures: true } : how);
}

function CardBody({
  content: { loading, error, body },
  clean,
  focused,
  onFocus,
}: {
  content: MessageContent;
  clean: CleanBody | null;
  focused: boolean;
  onFocus: () => void;
}) {
  const t = useT();
  const { dark: appDark } = usePalette();
  const lightMail = useStore((state) => state.settings?.darkMail === "light");
  const [lightView, setLightView] = useState<boolean | null>(null);
  const [suspicious, setSuspicious] = useState<SuspiciousLink | null>(null);
  const onLight = lightView ?? lightMail;
  if (loading) {
    return (
      <div className="flex items-center gap-2 px-5 py-6 text-sm text-muted">
        <Spinner />
        {t("reading.loadingMessage")}
      </div>
    );
  }
  return (
    <>
      {error && <p className="px-5 py-4 text-sm text-danger">{error}</p>}
      {body && clean && (
        <>
          {appDark && (
            <div className="relative z-1 -mb-3 flex justify-end px-2 pt-1.5">
              <Button
                look="quiet"
                size="sm"
                icon={onLight ? Moon : Sun}
                aria-pressed={onLight}
                onClick={() => setLightView(!onLight)}
              >
                {t(onLight ? "reading.darkView" : "reading.lightView")}
              </Button>
            </div>
          )}
          <MailFrame
            body={clean}
            dark={appDark && !onLight}
            focused={focused}
            onInteract={onFocus}
            onSuspiciousLink={setSuspicious}
          />
        </>
      )}
      {suspicious && <LinkWarning link={suspicious} onClose={() => setSuspicious(null)} />}
    </>
  );
}
