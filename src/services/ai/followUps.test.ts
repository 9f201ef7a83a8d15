import { expect, test } from "vitest";
import { engineWithMail, inbox } from "../../../test/fixtures/engineWithMail";
import { aFolder, anEnvelope } from "../../../test/fixtures/records";
import type { ReadStatus } from "../../common/records/tracking";
import { DAY_MS } from "../../common/time";
import { computeFollowUps, type FollowUpInput } from "./followUps";

const now = new Date("2026-03-31T12:00:00.000Z");

const sent = (daysAgo: number, ...statuses: ReadStatus[]): FollowUpInput => ({
  trackedId: `${daysAgo} ${statuses}`,
  accountId: "me",
  subject: "Offer",
  sentAt: new Date(now.getTime() - daysAgo * DAY_MS).toISOString(),
  messageId: null,
  threadId: null,
  repliesAt: [],
  recipients: statuses.map((status, i) => ({ email: `${i}@example.net`, status, opens: 1, clicks: i })),
});

test("lists unanswered mail, the strongest signal first and then the oldest", () => {
  const answered = { ...sent(7, "read"), repliesAt: [now.toISOString()] };
  const early = { ...sent(8, "read"), repliesAt: ["2026-01-01T00:00:00.000Z"] };
  const inputs = [
    sent(4.5, "opened"),
    sent(6, "opened", "delivered"),
    sent(4, "delivered"),
    sent(4, "possibly_auto"),
    sent(5.5, "possibly_auto"),
    sent(31, "read"),
    sent(9),
    { ...sent(9, "read"), sentAt: "no date" },
    answered,
    early,
  ];
  const cards = computeFollowUps(inputs, now);
  expect(cards.map(({ reason, daysSince, opens, clicks }) => [reason, daysSince, opens, clicks])).toEqual([
    ["readNoReply", 8, 1, 0],
    ["openedNoReply", 6, 2, 1],
    ["openedNoReply", 4, 1, 0],
    ["noSignalNoReply", 5, 1, 0],
  ]);
  expect(cards[1]!.to).toBe("0@example.net, 1@example.net");
});

test("a card stays hidden until it is due, and for good once there is a reply", async () => {
  const program = engineWithMail();
  const { store, engine } = program;
  const sentAt = new Date(Date.now() - 6 * DAY_MS).toISOString();
  const inThread = { threadId: "offer", date: sentAt };
  const [copy, own, reply] = [
    anEnvelope(aFolder("me", "sent"), 1, { ...inThread, messageId: "offer@example.org" }),
    anEnvelope(aFolder("me", "sent"), 2, { ...inThread, date: new Date().toISOString() }),
    anEnvelope(inbox, 9, { ...inThread, date: new Date().toISOString() }),
  ];
  const me = { name: "", email: "ME@example.org" };
  store.upsertMessages([
    { ...copy, from: me },
    { ...own, from: me },
  ]);
  store.tracking.create({
    id: "t",
    accountId: "me",
    messageId: "offer@example.org",
    subject: "Offer",
    sentAt,
    recipients: [
      {
        token: "x",
        email: "ann@example.net",
        status: "delivered",
        confidence: "none",
        bestEventAt: null,
        events: [],
      },
    ],
    pixel: true,
    links: false,
    mdn: false,
  });
  const cards = async () =>
    (await engine.ai.followUps()).map(({ trackedId, messageId }) => [trackedId, messageId]);
  expect(await cards()).toEqual([["t", copy.id]]);
  engine.ai.followUpAct("t", "snooze");
  expect(await cards()).toEqual([]);
  expect(() => engine.ai.followUpAct("t", "snooze", "later")).toThrow("Invalid snooze time");
  engine.ai.followUpAct("t", "restore");
  expect(await cards()).toHaveLength(1);
  store.upsertMessages([reply]);
  expect(await cards()).toEqual([]);
  await program.close();
});
