import { createHash, randomBytes } from "node:crypto";
import { errorFields } from "../../common/errors";
import type { OAuthProvider } from "../../common/records/sync";
import { tryParseJson } from "../../core/readResponse";
import { listenForCode } from "./oauthListener";
import { OAUTH_PROVIDERS, type OAuthClient, type OAuthConfig } from "./oauthProviders";

export interface OAuthTokens {
  accessToken: string;
  refreshToken: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
  email: string;
}

interface TokenResponse {
  access_token: string;
  refresh_token?: string;
  expires_in?: number;
  id_token?: string;
}

const DEFAULT_LIFE_S = 3600;
/** A limit, since all other work of the account waits for the token. */
const RESPONSE_TIMEOUT_MS = 30_000;

/** Lets the user sign in with the provider in a browser, which `openUrl` opens. */
export async function runOAuth(
  provider: OAuthProvider,
  client: OAuthClient | undefined,
  openUrl: (url: string) => void,
  config = OAUTH_PROVIDERS[provider],
): Promise<OAuthTokens> {
  if (!client) {
    throw new Error(
      `${provider} sign-in is not configured on this build (missing ${config.clientIdVariable}). ` +
        "Use IMAP with an app password for now.",
    );
  }
  const verifier = randomBytes(48).toString("base64url");
  const state = randomBytes(16).toString("base64url");
  const listener = await listenForCode(state);
  try {
    const redirectUri = `http://127.0.0.1:${listener.port}/callback`;
    const url = new URL(config.authUrl);
    url.search = new URLSearchParams({
      client_id: client.id,
      redirect_uri: redirectUri,
      response_type: "code",
      scope: config.scopes.join(" "),
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      state,
      ...config.signInParameters,
    }).toString();
    openUrl(url.href);

    const response = await requestTokens(config, client, {
      grant_type: "authorization_code",
      code: await listener.code,
      redirect_uri: redirectUri,
      code_verifier: verifier,
    });
    const email = await resolveEmail(config, response.access_token, response.id_token ?? null);
    if (!response.refresh_token) throw new Error("Provider did not return a refresh token.");
    return {
      accessToken: response.access_token,
      refreshToken: response.refresh_token,
      expiresAt: expiryOf(response),
      email,
    };
  } finally {
    listener.close();
  }
}

export async function refreshAccessToken(
  provider: OAuthProvider,
  client: OAuthClient | undefined,
  refreshToken: string,
  purpose: "mail" | "contacts" = "mail",
  config = OAUTH_PROVIDERS[provider],
): Promise<Omit<OAuthTokens, "email">> {
  if (!client) throw new Error(`${provider} OAuth not configured`);
  const scope = config.renewalScopes?.[purpose].join(" ");
  const response = await requestTokens(config, client, {
    grant_type: "refresh_token",
    refresh_token: refreshToken,
    ...(scope && { scope }),
  });
  return {
    accessToken: response.access_token,
    expiresAt: expiryOf(response),
    refreshToken: response.refresh_token ?? refreshToken,
  };
}

const expiryOf = ({ expires_in = DEFAULT_LIFE_S }: TokenResponse) => Date.now() + expires_in * 1000;

async function requestTokens(
  { tokenUrl }: OAuthConfig,
  { id, secret }: OAuthClient,
  parameters: Record<string, string>,
): Promise<TokenResponse> {
  const request = {
    method: "POST",
    signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
    headers: { "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({
      client_id: id,
      ...parameters,
      ...(secret && { client_secret: secret }),
    }),
  };
  const response = await fetch(tokenUrl, request).catch((error) => {
    throw unreachableError(tokenUrl, error);
  });
  if (!response.ok) {
    const body = await response.text().catch(() => "");
    throw new Error(`Token request failed (${response.status}): ${body.slice(0, 200)}`);
  }
  return (await response.json()) as TokenResponse;
}

/** The error from `fetch` only says that it failed. */
function unreachableError(address: string, error: Error): Error {
  const { code } = errorFields(error.cause);
  // A provider's host always exists: when it isn't found, this computer is offline.
  const reason = code === "ENOTFOUND" ? "ENETUNREACH" : code || "ETIMEDOUT";
  const message = `No connection to ${new URL(address).host} (${reason})`;
  return Object.assign(new Error(message, { cause: error }), { code: reason });
}

/** The ID token came straight from the provider, so its signature needs no check. */
async function resolveEmail(
  { userinfoUrl }: OAuthConfig,
  accessToken: string,
  idToken: string | null,
): Promise<string> {
  const token = Buffer.from(idToken?.split(".")[1] ?? "", "base64url").toString();
  const claims = (tryParseJson(token) ?? {}) as Record<string, string | undefined>;
  const claimed = claims.email ?? claims.preferred_username ?? claims.upn;
  if (claimed) return claimed;
  if (userinfoUrl) {
    const response = await fetch(userinfoUrl, { headers: { authorization: `Bearer ${accessToken}` } });
    const { email } = response.ok ? ((await response.json()) as { email?: string }) : {};
    if (email) return email;
  }
  throw new Error("Could not determine the signed-in email address.");
}
