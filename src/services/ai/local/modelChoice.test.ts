import { expect, test } from "vitest";
import type { AiTask } from "../../../common/records/ai";
import { type AiLocalSettings, DEFAULT_SETTINGS } from "../../../common/records/settings";
import { modelsFor } from "./modelCatalog";
import { pickChatModel } from "./modelChoice";

const LARGE = "qwen3-4b-instruct";
const SMALL = "lfm2-1.2b";
const FORMER = "qwen2.5-1.5b-instruct";
const both = [LARGE, SMALL];
const chatModels = modelsFor("x64").filter(({ kind }) => kind === "chat");

test.each<[AiTask, string[], Partial<AiLocalSettings>, string | null, boolean]>([
  ["draft", both, {}, LARGE, false],
  ["grammar", both, {}, SMALL, false],
  ["grammar", both, { speed: "best" }, LARGE, false],
  ["draft", both, { speed: "fastest" }, SMALL, false],
  ["summary", both, { featureModels: { summary: SMALL } }, SMALL, true],
  ["summary", [SMALL], { featureModels: { summary: LARGE } }, SMALL, false],
  ["summary", both, { featureModels: { summary: "gone" } }, LARGE, false],
  ["draft", [FORMER], {}, FORMER, false],
  ["draft", [], {}, null, false],
])("%s, with %j installed and %j, goes to %s", (task, installed, settings, id, override) => {
  const local = { ...DEFAULT_SETTINGS.ai.local, ...settings };
  const pick = pickChatModel(task, local, chatModels, (model) => installed.includes(model.id));
  expect([pick.spec?.id ?? null, pick.override]).toEqual([id, override]);
});
