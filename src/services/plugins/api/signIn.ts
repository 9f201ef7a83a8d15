import { RPC_ERRORS } from "../../../common/plugins/messages";
import type { PluginRecord } from "../../../common/records/plugins";
import { MINUTE_MS } from "../../../common/time";
import type { Desktop, SignInResult } from "../../../desktop/desktop";
import type { PluginAccount } from "../account/account";
import { type Caller, type HostMethods, invalid, method, notAvailable, RpcFailure } from "./method";
import { requireAllowedUrl } from "./networkAccess";
import { clampedInteger, parameters, text } from "./parameters";

/** Where the cookies of a plug-in's sign-in window are stored. */
export const signInPartition = (pluginId: string): string => `persist:nuvelo-plugin-auth:${pluginId}`;

const signInParameters = (name: string) =>
  parameters(name, {
    url: text("url", 4096),
    redirectUri: text("redirectUri", 2048),
    timeoutMs: clampedInteger(MINUTE_MS / 2, 15 * MINUTE_MS, 5 * MINUTE_MS),
  });

export interface SignInRequest {
  url: string;
  redirectUrl: string;
  timeoutMs: number;
}

/** Sign-ins of plug-ins in windows of their own, one at a time for each. */
export function signInMethods(desktop: Pick<Desktop, "openSignIn">, account: PluginAccount): HostMethods {
  const pluginsSigningIn = new Set<string>();

  async function runOneAtATime({ id }: PluginRecord, signIn: () => Promise<SignInResult>) {
    if (pluginsSigningIn.has(id)) throw notAvailable("a sign-in window is already open");
    pluginsSigningIn.add(id);
    try {
      const result = await signIn();
      return result.ok ? result : { ok: false, reason: result.error };
    } finally {
      pluginsSigningIn.delete(id);
    }
  }

  return {
    "auth.signIn": method(
      "auth.signIn",
      "afterClick",
      signInParameters("auth.signIn"),
      ({ url, redirectUri, timeoutMs }, caller) => {
        const address = requireAllowedUrl(url, caller).href;
        const redirect = parseRedirectUrl(redirectUri);
        if (redirect.protocol !== "https:" && !isLocal(redirect)) {
          throw invalid("redirectUri must be https (or http://127.0.0.1 for development)");
        }
        const { plugin } = caller;
        return runOneAtATime(plugin, () =>
          desktop.openSignIn({
            url: address,
            redirectUrl: redirectUri,
            titlePrefix: `${plugin.manifest.name} — sign in`,
            partition: signInPartition(plugin.id),
            timeoutMs,
            width: 520,
            height: 680,
          }),
        );
      },
    ),

    "account.authorize": method(
      "account.kestro",
      "afterClick",
      signInParameters("account.authorize"),
      ({ url, redirectUri, timeoutMs }, caller) => {
        if (!account.isAuthorizePage(url)) {
          const message = "url must be Kestro Vandu ID's /authorize page";
          throw new RpcFailure(RPC_ERRORS.DOMAIN_NOT_ALLOWED, message);
        }
        const redirect = parseRedirectUrl(redirectUri);
        if (!isLocal(redirect) && !isAllowed(redirect, caller)) {
          throw invalid(
            "redirectUri must be https inside allowedDomains (or http://127.0.0.1 for development)",
          );
        }
        if (new URL(url).searchParams.get("redirect_uri") !== redirectUri) {
          throw invalid("redirectUri must be the redirect_uri of the authorize URL");
        }
        const request = { url, redirectUrl: redirectUri, timeoutMs };
        return runOneAtATime(caller.plugin, () => account.authorize(caller.plugin, request));
      },
    ),
  };
}

function parseRedirectUrl(address: string): URL {
  if (!URL.canParse(address)) throw invalid("redirectUri is not a URL");
  return new URL(address);
}

const isLocal = ({ protocol, hostname }: URL) =>
  protocol === "http:" && ["127.0.0.1", "localhost"].includes(hostname);

function isAllowed(redirect: URL, caller: Caller): boolean {
  try {
    return requireAllowedUrl(redirect.href, caller).protocol === "https:";
  } catch {
    return false;
  }
}
