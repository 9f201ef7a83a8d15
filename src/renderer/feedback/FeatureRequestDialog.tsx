import { useRef, useState } from "react";
import type { FeatureRequestItem } from "../../common/records/reports";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { Dialog } from "../ui/Dialog";
import { Form } from "../ui/Form";
import { Spinner } from "../ui/Spinner";
import { TextArea, TextField } from "../ui/TextField";
import { FeatureRequestError, featureRequests } from "./featureRequests";
import { RoadmapLink } from "./RoadmapLink";
import { SimilarRequests } from "./SimilarRequests";
import { TITLE_MIN, useSimilarRequests } from "./useSimilarRequests";

const TITLE_MAX = 100;
const DETAILS_MAX = 2000;
const EMAIL_MAX = 254;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;
const FORM = "feature-request";
const EMPTY = { title: "", details: "", email: "", website: "" };

interface Outcome {
  isError: boolean;
  text: string;
  /** Somebody has made this request before. */
  duplicate?: FeatureRequestItem | undefined;
}

/** Posts a feature request to the maker's public board, or votes for an existing one. */
export function FeatureRequestDialog() {
  const open = useStore((state) => state.featureRequestOpen);
  return open && <FeatureRequest />;
}

/** Mounted only while the dialog is open, so a late response can't affect the next request. */
function FeatureRequest() {
  const t = useT();
  const [doneText, setDoneText] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  return (
    <Dialog
      title={t("fr.request")}
      layer="dialog"
      width="max-w-lg"
      refocusKey={doneText}
      onClose={() => useStore.getState().setFeatureRequestOpen(false)}
      footer={
        <>
          <div className="mr-auto -ml-1.5">
            <RoadmapLink />
          </div>
          {doneText === null ? (
            <Button type="submit" form={FORM} variant="primary" disabled={busy}>
              {busy && <Spinner className="text-current!" />}
              {t(busy ? "fr.sending" : "fr.send")}
            </Button>
          ) : (
            <Button data-autofocus onClick={() => setDoneText(null)}>
              {t("fr.another")}
            </Button>
          )}
        </>
      }
    >
      {doneText === null ? (
        <RequestForm onBusy={setBusy} onDone={setDoneText} />
      ) : (
        <p role="status">{doneText}</p>
      )}
    </Dialog>
  );
}

interface RequestFormProps {
  onBusy: (busy: boolean) => void;
  onDone: (text: string) => void;
}

function RequestForm({ onBusy, onDone }: RequestFormProps) {
  const t = useT();
  const [fields, setFields] = useState(EMPTY);
  const [errors, setErrors] = useState<{ title?: string; email?: string }>({});
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const titleField = useRef<HTMLInputElement>(null);
  const emailField = useRef<HTMLInputElement>(null);
  const duplicate = outcome?.duplicate;
  const { similar, voting, vote } = useSimilarRequests(fields.title, duplicate);

  const editFields = (part: Partial<typeof EMPTY>) => {
    setFields({ ...fields, ...part });
    setErrors({
      ...errors,
      ...("title" in part && { title: undefined }),
      ...("email" in part && { email: undefined }),
    });
    if ("title" in part && duplicate) setOutcome(null);
  };
  const showError = (failure: unknown, otherwise: string) => {
    const isRateLimited = failure instanceof FeatureRequestError && failure.status === 429;
    setOutcome({ isError: true, text: (isRateLimited && failure.message) || otherwise, duplicate });
  };
  const showFieldError = (field: "title" | "email", text: string) => {
    setErrors({ [field]: text });
    (field === "title" ? titleField : emailField).current?.focus();
  };

  const showSubmitError = (failure: unknown) => {
    if (!(failure instanceof FeatureRequestError && failure.status === 422)) {
      return showError(failure, t("fr.failed"));
    }
    // The board names the field at fault before a colon.
    const [, field = "", text = ""] = /^(?:(\w+):\s*)?(.*)$/s.exec(failure.message) ?? [];
    if (field === "title" || field === "email") showFieldError(field, text);
    else setOutcome({ isError: true, text: text || t("fr.failed") });
  };

  const submit = async () => {
    setOutcome(null);
    setErrors({});
    const { email, ...rest } = { ...fields, email: fields.email.trim() };
    if (fields.title.trim().length < TITLE_MIN) return showFieldError("title", t("fr.titleTooShort"));
    if (email && !EMAIL.test(email)) return showFieldError("email", t("fr.emailInvalid"));
    onBusy(true);
    try {
      const answer = await featureRequests.submit({ ...rest, ...(email && { email }) });
      if (answer.kind === "created") return onDone(t("fr.created"));
      // The maker reviews the request before it appears on the board.
      if (answer.kind === "held") return onDone(answer.message);
      setOutcome({ isError: false, text: t("fr.duplicate"), duplicate: answer.existing });
    } catch (failure) {
      showSubmitError(failure);
    } finally {
      onBusy(false);
    }
  };

  return (
    <Form id={FORM} noValidate onSubmit={submit} className="flex flex-col gap-3.5">
      <p className="text-muted">{t("fr.intro")}</p>
      <TextField
        ref={titleField}
        data-autofocus
        autoComplete="off"
        maxLength={TITLE_MAX}
        label={`${t("fr.title")} *`}
        placeholder={t("fr.titlePlaceholder")}
        error={errors.title}
        trailing={<CharacterCount text={fields.title} max={TITLE_MAX} />}
        value={fields.title}
        onChange={(event) => editFields({ title: event.target.value })}
      />
      {similar.length > 0 && (
        <SimilarRequests
          title={t(duplicate ? "fr.duplicateHead" : "fr.similarHead")}
          requests={similar}
          votingIds={voting}
          onVote={(request) => void vote(request).catch((failure) => showError(failure, t("fr.voteFailed")))}
        />
      )}
      <TextArea
        rows={4}
        maxLength={DETAILS_MAX}
        className="resize-y"
        label={t("fr.details")}
        placeholder={t("fr.detailsPlaceholder")}
        hint={<CharacterCount text={fields.details} max={DETAILS_MAX} />}
        value={fields.details}
        onChange={(event) => editFields({ details: event.target.value })}
      />
      <TextField
        ref={emailField}
        type="email"
        autoComplete="email"
        maxLength={EMAIL_MAX}
        label={t("fr.email")}
        hint={t("fr.emailHint")}
        error={errors.email}
        value={fields.email}
        onChange={(event) => editFields({ email: event.target.value })}
      />
      {/* A honeypot: only bots that fill in every field will find it. */}
      <input
        name="website"
        aria-hidden
        tabIndex={-1}
        autoComplete="off"
        className="absolute -left-[10000px] size-px"
        value={fields.website}
        onChange={(event) => editFields({ website: event.target.value })}
      />
      {outcome && (
        <p role="alert" className={classes(outcome.isError ? "text-danger" : "text-caution")}>
          {outcome.text}
        </p>
      )}
      <p className="text-xs text-pretty text-muted">{t("fr.publicNote")}</p>
    </Form>
  );
}

function CharacterCount({ text, max }: { text: string; max: number }) {
  return (
    <span className="text-xs text-muted tabular-nums">
      {text.length}/{max}
    </span>
  );
}
