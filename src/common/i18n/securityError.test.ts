import { expect, it } from "vitest";
import { securityErrorText } from "./securityError";
import { translate } from "./translate";

it.each([
  ["pgp-missing-keys:a@b.c,d@e.f", "No OpenPGP key for (a@b.c,d@e.f)"],
  ["bad-passphrase", "Wrong passphrase."],
  ["connect ECONNREFUSED 127.0.0.1:993", "connect ECONNREFUSED 127.0.0.1:993"],
])("%s reads: %s", (message, text) => {
  expect(securityErrorText((key) => translate("en", key), message)).toBe(text);
});
