import { createHash } from "node:crypto";
import { afterEach, beforeEach, expect, it } from "vitest";
import { WebService } from "../../../test/fixtures/webService";
import { classifyAccountError } from "../../common/accountErrors";
import { isConnectionError } from "../../common/errors";
import { refreshAccessToken, runOAuth } from "./oauth";
import { OAUTH_PROVIDERS, type OAuthConfig } from "./oauthProviders";

const CLIENT = { id: "client-1", secret: null };
let service: WebService;
let config: OAuthConfig;
let answer: object;

const answerWith = (claims: object) => ({
  access_token: "access",
  refresh_token: "refresh",
  id_token: `x.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.x`,
});

beforeEach(async () => {
  answer = answerWith({ preferred_username: "a17@example.net", email: "ann@example.net", name: "Ann" });
  service = await new WebService(() => ({ body: answer })).start();
  config = { ...OAUTH_PROVIDERS.microsoft, tokenUrl: `${service.url}/token` };
});
afterEach(() => service.close());

const asked = (name: string) => new URLSearchParams(service.calls[0]?.text).get(name);

/** Acts as the user's browser after the sign-in page. */
async function comeBack(address: string, parameters: Record<string, string>): Promise<string> {
  const back = new URL(new URL(address).searchParams.get("redirect_uri") ?? "");
  expect((await fetch(new URL("/favicon.ico", back))).status).toBe(404);
  back.search = new URLSearchParams(parameters).toString();
  return (await fetch(back)).text();
}

function comeBackWithCode(address: string): void {
  const state = new URL(address).searchParams.get("state") ?? "";
  void comeBack(address, { state, code: "the-code" });
}

it("exchanges the code for tokens, with proof that it requested the code", async () => {
  let address = "";
  const signIn = runOAuth(
    "microsoft",
    CLIENT,
    (opened) => {
      address = opened;
      comeBackWithCode(opened);
    },
    config,
  );
  expect(await signIn).toMatchObject({
    email: "ann@example.net",
    user: "a17@example.net",
    name: "Ann",
    accessToken: "access",
    refreshToken: "refresh",
  });
  const verifier = asked("code_verifier") ?? "";
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  expect(new URL(address).searchParams.get("code_challenge")).toBe(challenge);
  expect(asked("code")).toBe("the-code");
  // Microsoft refuses a token for two services.
  expect(asked("scope")).not.toContain("graph.microsoft.com");
});

it.each([
  [{ upn: "upn@example.net", preferred_username: "a17@example.net", email: "" }, "a17@example.net"],
  [{ upn: "upn@example.net" }, "upn@example.net"],
  [{ email: "" }, "ann@example.net"],
])("finds the address in %o", async (claims, email) => {
  answer = { ...answerWith(claims), email: "ann@example.net" };
  const signIn = runOAuth("gmail", CLIENT, comeBackWithCode, { ...config, userinfoUrl: service.url });
  expect((await signIn).email).toBe(email);
});

it.each([
  [{ state: "wrong", code: "x" }, "Invalid OAuth response"],
  [{ error: "access_denied" }, "access_denied"],
])("does not sign in after %o", async (parameters, message) => {
  let page: Promise<string> | undefined;
  const signIn = runOAuth(
    "microsoft",
    CLIENT,
    (opened) => {
      page = comeBack(opened, parameters as Record<string, string>);
    },
    config,
  );
  await expect(signIn).rejects.toThrow(message);
  expect(await page).toContain("Sign-in failed");
  expect(service.calls).toEqual([]);
});

it("reports the provider as unreachable when a token can't be renewed offline", async () => {
  service.close();
  const renew = (tokenUrl: string) =>
    refreshAccessToken("microsoft", CLIENT, "old", "mail", { ...config, tokenUrl }).catch((error) => error);
  const [refused, unknown] = [await renew(config.tokenUrl), await renew("https://no.invalid/token")];
  expect([refused, unknown].map(isConnectionError)).toEqual([true, true]);
  expect([refused, unknown].map(classifyAccountError)).toEqual(["refused", "offline"]);
});

it("renews a token for one purpose and keeps the old refresh token when no new one is issued", async () => {
  answer = { access_token: "fresh" };
  const renewed = await refreshAccessToken("microsoft", CLIENT, "old", "contacts", config);
  expect(renewed).toMatchObject({ accessToken: "fresh", refreshToken: "old" });
  expect(renewed.expiresAt).toBeGreaterThan(Date.now() + 3_590_000);
  expect(asked("scope")).toBe(
    "https://graph.microsoft.com/Contacts.Read https://graph.microsoft.com/People.Read offline_access",
  );
});
