/** Takes the place of the page's end of the bridge where the page is tried without a core. */
import type { MailBridge } from "../../src/bridge/contract";
import { FakeCore, type FakeOptions } from "./fakeCore";

const page = globalThis as unknown as {
  fakeOptions?: FakeOptions;
  fakeCore: FakeCore;
  mail: MailBridge;
  nuveloFiles: { pathFor: () => Promise<string> };
};

page.fakeCore = new FakeCore(page.fakeOptions);
page.mail = page.fakeCore.bridge();
page.nuveloFiles = { pathFor: async () => "" };
