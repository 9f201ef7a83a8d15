import { expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anEnvelope } from "../../../test/fixtures/records";
import { shortenAddressLists } from "./addressLists";

test("stored mail with very many recipients keeps the first of them", () => {
  const { db, folders } = aMailStore();
  const people = (count: number) =>
    Array.from({ length: count }, (_, i) => ({ name: `Person ${i}`, email: `person${i}@company.example` }));
  const [large, usual] = [anEnvelope(folders.inbox, 1, { to: people(9000) }), anEnvelope(folders.inbox, 2)];
  db.upsertMessages([large, usual]);
  db.stmt("UPDATE messages SET cc_json = 'damaged' WHERE id = ?").run(large.id);
  db.deleteKv("addressLists.areShort");
  shortenAddressLists(db);
  expect(db.getMessage(large.id)).toMatchObject({ to: people(1000), cc: [], from: large.from });
  expect(db.getMessage(usual.id)?.to).toEqual(usual.to);
});
