import { CheckCheck, Eye, Inbox, type LucideIcon, PenLine, UsersRound } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import type { ReadStatus } from "../../common/records/tracking";
import { useT } from "../i18n/useT";
import { statusWord } from "../tracking/summaries";
import { Tick } from "../tracking/Tick";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { Modal, ModalText, ModalTitle } from "../ui/Modal";
import { closeIntro, useIntro } from "./introStore";

const CARDS = [
  { id: "tracking", icon: CheckCheck },
  { id: "toggles", icon: Eye },
  { id: "sorting", icon: Inbox },
  { id: "accounts", icon: UsersRound },
  { id: "editor", icon: PenLine },
] as const satisfies { id: string; icon: LucideIcon }[];

const TICK_DEMO: readonly ReadStatus[] = ["delivered", "possibly_auto", "opened", "read"];

/** The tour for new users, one card at a time. */
export function Intro() {
  const t = useT();
  const variant = useIntro((intro) => intro.variant);
  const [position, setPosition] = useState(0);
  const { id, icon: Icon } = CARDS[position]!;
  const isLast = position === CARDS.length - 1;
  const back = () => setPosition(Math.max(0, position - 1));
  const next = () => setPosition(Math.min(CARDS.length - 1, position + 1));
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === "ArrowLeft") back();
    if (key === "ArrowRight") next();
  };

  return (
    <Modal
      // It opens above any sheet.
      layer="dialog"
      // On each new card, the focus returns to the main button.
      refocusKey={position}
      closesOnOutsideClick={false}
      onClose={closeIntro}
      onKeyDown={onKeyDown}
      className="animate-rise flex max-h-full w-full max-w-lg flex-col overflow-hidden rounded-xl border bg-raised shadow-float"
    >
      <div className="flex items-center justify-between pt-4 pr-3 pl-6">
        <p className="text-xs font-medium text-accent">
          {t(variant === "whatsnew" ? "intro.whatsnew" : "intro.welcome")}
        </p>
        <Button variant="quiet" size="sm" onClick={closeIntro}>
          {t("intro.skip")}
        </Button>
      </div>
      <div
        data-card={id}
        aria-live="polite"
        aria-atomic
        className="flex min-h-72 flex-1 flex-col gap-3 overflow-y-auto px-6 pt-3"
      >
        <span className="grid size-12 shrink-0 place-items-center rounded-lg bg-selected text-accent">
          <Icon aria-hidden className="size-6" />
        </span>
        <ModalTitle className="text-xl font-semibold text-pretty">{t(`intro.${id}.title`)}</ModalTitle>
        <ModalText render={<div />} className="flex flex-col gap-3 text-sm text-pretty">
          <p>{t(`intro.${id}.body`)}</p>
          {id === "tracking" && (
            <>
              <TickList />
              <p className="text-xs text-muted">{t("intro.tracking.note")}</p>
            </>
          )}
        </ModalText>
      </div>
      <footer className="flex items-center gap-2 px-6 pt-4 pb-5">
        <Dots position={position} onChoose={setPosition} />
        {position > 0 && <Button onClick={back}>{t("intro.back")}</Button>}
        <Button variant="primary" data-autofocus onClick={isLast ? closeIntro : next}>
          {t(isLast ? "intro.done" : "intro.next")}
        </Button>
      </footer>
    </Modal>
  );
}

function TickList() {
  const t = useT();
  return (
    <ul className="grid grid-cols-2 gap-x-4 gap-y-2 rounded-md border px-3 py-2.5 text-sm">
      {TICK_DEMO.map((status) => (
        <li key={status} className="flex items-center gap-2">
          <Tick status={status} size={15} />
          {statusWord(status, t)}
        </li>
      ))}
    </ul>
  );
}

function Dots({ position, onChoose }: { position: number; onChoose: (position: number) => void }) {
  const t = useT();
  const total = CARDS.length;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be for a form
    <div role="group" aria-label={t("intro.progress", { n: position + 1, total })} className="flex flex-1">
      {CARDS.map(({ id }, n) => (
        <button
          key={id}
          type="button"
          tabIndex={-1}
          aria-label={t("intro.goTo", { n: n + 1, total })}
          aria-current={n === position ? "step" : undefined}
          onClick={() => onChoose(n)}
          className="group p-1"
        >
          <span
            className={classes(
              "block h-1.5 rounded-full transition-all",
              n === position ? "w-5 bg-accent" : "w-1.5 bg-faint group-hover:bg-muted",
            )}
          />
        </button>
      ))}
    </div>
  );
}
