import { afterEach, beforeEach, expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { aFolder, anAccount } from "../../../test/fixtures/mailStore";

let program: TestEngine;

beforeEach(() => {
  program = new TestEngine();
  program.store.upsertAccount(anAccount("me"));
  program.store.upsertFolders([aFolder("me", "inbox")]);
});
afterEach(() => program.close());

it("stores a draft with the pictures that it only names, and does not send them back", async () => {
  const { compose } = program.engine;
  const named =
    '<img src="blob:https://nuvelo.localhost/1"><img src="blob:https://nuvelo.localhost/unknown">';
  const draft = { ...(await compose.newDraft("me")), html: named };
  compose.holdPictures(draft.id, { "blob:https://nuvelo.localhost/1": "data:image/png;base64,QQ==" });
  expect((await compose.saveDraft(draft)).html).toBe(named);
  const stored = '<img src="data:image/png;base64,QQ=="><img src="blob:https://nuvelo.localhost/unknown">';
  expect(compose.getDraft(draft.id)).toMatchObject({ html: stored });
  compose.releasePictures(draft.id);
  await compose.saveDraft({ ...draft, id: "other" });
  expect(compose.getDraft("other")).toMatchObject({ html: named });
});
