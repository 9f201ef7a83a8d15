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
  const address = "blob:https://nuvelo.localhost/1";
  const named = `<p>${address}</p><img src="${address}">`;
  const draft = { ...(await compose.newDraft("me")), html: named };
  compose.holdPictures(draft.id, { [address]: "data:image/png;base64,QQ==" });
  expect((await compose.saveDraft(draft)).html).toBe(named);
  const stored = `<p>${address}</p><img src="data:image/png;base64,QQ==">`;
  expect(compose.getDraft(draft.id)).toMatchObject({ html: stored });
  compose.releasePictures(draft.id);
  await expect(compose.saveDraft(draft)).rejects.toThrow("A picture of this message is missing");
  program.store.setRemoteDraftId(draft.id, "7");
  expect(compose.getDraft(draft.id)).toMatchObject({ html: stored, remoteDraftId: "7" });
  await compose.saveDraft({ ...draft, html: "<p>Without</p>" });
  expect(program.store.db.prepare("SELECT count(*) AS n FROM draft_pictures").get()).toEqual({ n: 0 });
});
