import type { Page } from "playwright-core";
import { type AiPreferences, DEFAULT_SETTINGS } from "../../src/common/records/settings";
import { DAY_MS } from "../../src/common/time";
import { anAiRuntime } from "../fixtures/aiRuntime";
import type { PageCore } from "./pageCore";
import type { Shot } from "./picture";

/** Screenshots of the AI features, with canned answers. */

const SMALL: [number, number] = [920, 600];

const SUMMARY = {
  lastMessageId: "",
  summary:
    "Suda has put revised floor plans in the folder: the kitchen wall moves 40 cm, so the long table fits.\nThe builders are waiting for them.",
  asks: ["Look at page 3 before Thursday", "Say whether the plans can go to the builders"],
  dates: ["Thursday, noon: plans go to the builders"],
  model: "gpt-oss-120b",
  createdAt: "2026-12-25T09:00:00Z",
};
const LETTER =
  "Dear Suda,\n\nThank you for the new plans. The kitchen works much better that way.\n\nKind regards,\nNapat";
const written = (text: string) => ({ text, provider: "nuvelo", model: "gpt-oss-120b" });
const INDEX = {
  running: false,
  done: 4210,
  total: 4380,
  error: null,
  enabled: true,
  bytes: 13_000_000,
  embedder: "this-pc",
  sendsMailOut: false,
  available: true,
  canAnswer: true,
};

function answerAll(core: PageCore): void {
  const answers: Record<string, unknown> = {
    runtime: anAiRuntime({
      cloud: {
        reachable: true,
        configured: true,
        provider: "groq",
        model: "gpt-oss-120b",
        cheapModel: "gpt-oss-20b",
        dailyCap: 60,
        limited: [],
      },
    }),
    summarize: SUMMARY,
    draft: written(LETTER),
    rewrite: written(LETTER),
    translate: written("We confirm the meeting on Thursday at 10 a.m.\n\nThank you,\nSomchai"),
    parseSearch: {
      terms: "plans",
      from: "Suda",
      after: "2026-11-01",
      hasAttachment: true,
      attachmentType: "pdf",
    },
    indexStatus: INDEX,
    extractActions: {
      tasks: [{ title: "Look at page 3 of the floor plans", due: "Thursday" }],
      meetings: [
        { title: "Handover to the builders", start: "2026-12-31T12:00", end: null, location: "Riverside" },
      ],
      deadlines: [{ what: "Plans to the builders", when: "Thursday, noon" }],
      provider: "nuvelo",
    },
  };
  for (const [method, answer] of Object.entries(answers)) core.answer(`ai:${method}`, () => answer);
  core.answer("ai:ask", () => {
    const found = [...core.messages("Floor plans"), ...core.messages("Re: Invoice")].slice(0, 3);
    return {
      answer: "Thursday. Suda wants to send the floor plans to the builders by noon.",
      sources: found,
      provider: "nuvelo",
      usedEmbeddings: true,
      searchOnly: false,
      matches: [],
    };
  });
  core.answer("ai:followUps", () =>
    (["read", "opened", "delivered"] as const).map((signal, i) => ({
      trackedId: signal,
      accountId: "a1",
      subject: ["Our offer for the summer house", "Invoice 2291", "Keys for June"][i],
      sentAt: new Date(Date.now() - (i + 4) * DAY_MS).toISOString(),
      messageId: "m1",
      threadId: null,
      to: [
        "jonas@bergundsohn.example",
        "aiko.tanaka@hanabi.example, suda@riverside.example",
        "mali@x.example",
      ][i],
      daysSince: i + 4,
      signal,
      opens: i + 1,
      clicks: 0,
      reason: ["readNoReply", "openedNoReply", "noSignalNoReply"][i],
    })),
  );
}

const press = (page: Page, name: RegExp) => page.getByRole("button", { name }).first().click();

const openPlans = async (page: Page) => {
  await page.locator("[role=row]").filter({ hasText: "Floor plans" }).first().click();
  await page.waitForTimeout(500);
};
const goAi = (page: Page) => page.getByRole("button", { name: "AI", exact: true }).first().click();
const scrollTo = (name: RegExp) => async (page: Page) => {
  await goAi(page);
  await page.waitForTimeout(300);
  await page
    .getByRole("heading", { name })
    .first()
    .evaluate((heading) => heading.scrollIntoView());
};

interface Act extends Pick<Shot, "size"> {
  ai?: Partial<AiPreferences>;
  act: (page: Page) => Promise<void>;
}

const ACTS: Record<string, Act> = {
  summary: { act: openPlans },
  actions: {
    act: async (page) => {
      await openPlans(page);
      await press(page, /Extract actions|ดึงสิ่งที่ต้องทำ/);
    },
  },
  menu: {
    act: async (page) => {
      await openPlans(page);
      await page.keyboard.press("r");
      await page.locator(".tiptap").waitFor();
      await page.keyboard.type("hi suda, thanks for the plans. kitchen is better that way");
      await press(page, /^AI: /);
    },
  },
  rewritten: {
    act: async (page) => {
      await ACTS.menu!.act(page);
      await press(page, /more formal|เป็นทางการ/);
    },
  },
  search: {
    act: async (page) => {
      await page.getByRole("textbox").first().fill("the plans from suda since november");
      await press(page, /natural language|ภาษาทั่วไป/);
    },
  },
  ask: {
    ai: { index: { enabled: true, accounts: {} } },
    act: async (page) => {
      await press(page, /^(Ask your inbox|ถามกล่องจดหมาย)$/);
      await page.getByRole("textbox").fill("When do the builders get the plans?");
      await page.keyboard.press("Enter");
    },
  },
  "follow-ups": { act: (page) => press(page, /^(Follow-ups|ติดตามผล)$/) },
  "first-run": { act: goAi },
  cloud: { ai: { choiceMade: true }, act: scrollTo(/What's running|สิ่งที่กำลังทำงาน/) },
  key: { ai: { choiceMade: true, mode: "byok" }, act: scrollTo(/Your own API key|API key ของคุณเอง/) },
  local: { ai: { choiceMade: true, mode: "local" }, act: scrollTo(/^(This PC|เครื่องนี้)$/) },
  ollama: {
    ai: { choiceMade: true, mode: "local", local: { ...DEFAULT_SETTINGS.ai.local, engine: "ollama" } },
    act: scrollTo(/^(This PC|เครื่องนี้)$/),
  },
  index: { ai: { choiceMade: true }, act: scrollTo(/^(Inbox index|ดัชนีกล่องจดหมาย)$/) },
  wide: { size: [1320, 840], act: goAi },
  features: { ai: { choiceMade: true }, act: scrollTo(/AI features and accounts|ฟีเจอร์ AI และบัญชี/) },
};

export const AI_SHOTS: Record<string, Shot> = Object.fromEntries(
  Object.entries(ACTS).flatMap(([name, { ai, act, size = SMALL }]) =>
    [false, true].map((isOther): [string, Shot] => [
      `ai-${name}${isOther ? "-th-dark" : ""}`,
      {
        size,
        dark: isOther,
        act,
        prepare(core) {
          answerAll(core);
          const { store } = core.program;
          store.setSettings({ ai: { ...store.getSettings().ai, ...ai }, locale: isOther ? "th" : "en" });
        },
      },
    ]),
  ),
);
