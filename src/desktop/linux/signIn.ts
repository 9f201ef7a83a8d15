import type { SignInOptions, SignInResult } from "../desktop";
import { startBrowser } from "./browser";
import { attachPage, type PageWindowHost, refuseNewWindows } from "./pageWindow";
import { WindowFrame } from "./windowFrame";

/**
 * A window on a service's own sign-in page. It ends when the service leads it to the redirect address, which is never
 * loaded. Its cookies stay in `profile`.
 */
export function openSignIn(
  host: PageWindowHost,
  profile: string,
  options: SignInOptions,
): Promise<SignInResult> {
  return new Promise((resolve) => {
    let shownHost = hostOf(options.address);
    let finished = false;
    let arrived = false;
    const frame = new WindowFrame(host.display, {
      pid: () => browser.process.pid,
      minimum: { width: 320, height: 320 },
      icon: host.icon,
      automated: host.automated,
      title: () => `${options.titlePrefix} (${shownHost})`,
    });
    const browser = startBrowser({
      ...host.browser,
      profile,
      address: "data:text/html,",
      size: { width: options.width, height: options.height },
      network: true,
    });

    const finish = (result: SignInResult) => {
      if (finished) return;
      finished = true;
      clearTimeout(limit);
      browser.tools.browser.send("Browser.close").catch(() => {});
      if (browser.process.exitCode !== null) done(result);
      // The profile is free for the next sign-in only when the browser has left it.
      else browser.process.once("exit", () => done(result));
    };
    const done = (result: SignInResult) => {
      frame.release();
      resolve(result);
    };
    const limit = setTimeout(() => finish({ ok: false, error: "timeout" }), options.timeoutMs);
    browser.process.on("exit", () => finish({ ok: false, error: "cancelled" }));
    browser.process.on("error", () => finish({ ok: false, error: "load-failed" }));

    async function load() {
      const { session, targetId } = await attachPage(browser.tools);
      refuseNewWindows(browser.tools, targetId, () => {});
      session.on("Fetch.requestPaused", ({ requestId, request }) => {
        if (isRedirect(request.url, options.redirect)) {
          session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
          finish({ ok: true, url: request.url + (request.urlFragment ?? "") });
        } else session.send("Fetch.continueRequest", { requestId }).catch(() => {});
      });
      session.on("Page.frameNavigated", ({ frame: page }) => {
        if (page.parentId) return;
        if (page.unreachableUrl) return finish({ ok: false, error: "load-failed" });
        shownHost = hostOf(page.url) || shownHost;
        void frame.keepTitle();
        arrived = page.url.startsWith("http");
        if (arrived && !options.showWhenNeeded) frame.show();
      });
      session.on("Page.loadEventFired", () => arrived && !finished && frame.show());
      await browser.tools.browser.send("Browser.setDownloadBehavior", { behavior: "deny" });
      await session.send("Page.enable");
      await session.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
      await session.send("Page.navigate", { url: options.address });
    }
    // Fails only when the window goes meanwhile, which its end tells.
    load().catch(() => {});
  });
}

function isRedirect(address: string, redirect: string): boolean {
  const [reached, wanted] = [new URL(address), new URL(redirect)];
  return (
    reached.origin === wanted.origin &&
    reached.pathname === wanted.pathname &&
    reached.protocol === wanted.protocol
  );
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).host : "";
}
