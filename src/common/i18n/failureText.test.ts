import { expect, it } from "vitest";
import { CodedError, Refusal } from "../codedError";
import { failureText } from "./failureText";
import { translate } from "./translate";

it.each([
  [new Refusal("pgp-missing-keys", "a@b.c, d@e.f"), "No OpenPGP key for a@b.c, d@e.f"],
  [new Refusal("cert-email-mismatch", "a@b.c"), "The certificate is issued to a different address (a@b.c)"],
  [new Refusal("bad-passphrase"), "Wrong passphrase."],
  [new CodedError("no-folder-of-role", "…", "trash"), "This account has no folder “Trash”"],
  [new Error("SqliteError: database or disk is full"), "This computer's disk is full. Free some space."],
  [new Error("connect ECONNREFUSED 127.0.0.1:993"), null],
])("%s reads: %s", (failure, text) => {
  expect(failureText((key, ...values) => translate("en", key, ...values), failure)).toBe(text);
});
