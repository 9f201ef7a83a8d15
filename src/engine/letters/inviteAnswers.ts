import { answerKey, parseICalendar } from "../../common/calendar/parseICalendar";
import type { InviteResponse } from "../../common/records/calendar";
import type { SentPart } from "../../common/records/sync";
import type { EngineContext, EngineService } from "../context";
import type { LetterStates } from "./letterStates";

/**
 * What the user has told organizers. An answer counts while its letter is on the way and once it has left, but not when
 * the letter was taken back or refused: then the organizer only knows the answer before.
 */
export class InviteAnswers implements EngineService {
  constructor(
    private readonly context: EngineContext,
    private readonly states: LetterStates,
  ) {}

  /** `uid` is the event's `answerKey`. */
  latest(accountId: string, uid: string): InviteResponse | null {
    let latest = this.context.store.getInviteResponse(accountId, uid);
    for (const draftId of this.states.leaving) {
      const answer = this.answerIn(draftId);
      const isOfMeeting = answer?.accountId === accountId && answer.uid === uid;
      if (isOfMeeting && answer.respondedAt >= (latest?.respondedAt ?? "")) latest = answer;
    }
    return latest;
  }

  sent(_accountId: string, { draftId }: SentPart): void {
    const answer = draftId ? this.answerIn(draftId) : null;
    if (answer) this.context.store.setInviteResponse(answer);
  }

  private answerIn(draftId: string): InviteResponse | null {
    const draft = this.context.store.getDraftText(draftId);
    if (draft?.icalEvent?.method !== "REPLY") return null;
    const [event] = parseICalendar(draft.icalEvent.content).events;
    const partstat = event?.attendees[0]?.partstat;
    if (!partstat || !event.dtstamp) return null;
    const { sequence, dtstamp: respondedAt } = event;
    return { accountId: draft.accountId, uid: answerKey(event), partstat, sequence, respondedAt };
  }
}
