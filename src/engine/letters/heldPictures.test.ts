import { afterEach, beforeEach, expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { eventually } from "../../../test/fixtures/eventually";
import { aFolder, anAccount } from "../../../test/fixtures/records";

let program: TestEngine;

beforeEach(() => {
  program = new TestEngine();
  program.store.upsertAccount(anAccount("me"));
  program.store.upsertFolders([aFolder("me", "inbox")]);
});
afterEach(() => program.close());

it("stores a draft with the pictures that it refers to, and does not send them back", async () => {
  const { compose } = program.engine;
  const address = "blob:http://nuvelo.localhost/1";
  const named = `<p>${address}</p><img src="${address}">`;
  const draft = { ...(await compose.newDraft("me")), html: named };
  const holding = compose.holdPictures(draft.id, { [address]: "data:image/png;base64,QQ==" });
  // The text is saved without waiting for the picture to be stored.
  expect((await compose.saveDraft(draft)).html).toBe(named);
  await holding;
  const stored = `<p>${address}</p><img src="data:image/png;base64,QQ==">`;
  expect(await compose.getDraft(draft.id)).toMatchObject({ html: stored });
  compose.releasePictures(draft.id);
  await expect(compose.saveDraft(draft)).rejects.toThrow("A picture of this message is missing");
  program.store.setRemoteDraftId(draft.id, "7");
  expect(await compose.getDraft(draft.id)).toMatchObject({ html: stored, remoteDraftId: "7" });
  await compose.deleteDraft(draft.id);
  await program.engine.messages.undo();
  expect(await compose.getDraft(draft.id)).toMatchObject({ html: stored });

  await compose.deleteDraft(draft.id);
  await program.quit();
  program = new TestEngine({ folder: program.folder });
  const pieces = program.store.stmt("SELECT count(*) AS n FROM draft_picture_pieces");
  await eventually(() => pieces.get()?.n === 0);
});
