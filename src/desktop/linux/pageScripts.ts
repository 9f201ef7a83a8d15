import browserKeys from "./page/browserKeys.js?raw";
import frame from "./page/frame.js?raw";
import mainPage from "./page/mainPage.js?raw";
import { PAGE_ORIGIN } from "./pageServer";

/** The name under which the page tells its window what happened in it; `page/globals.d.ts` has it, too. */
export const WINDOW_BINDING = "nuveloWindow";

const CONSTANT = `const PAGE_ORIGIN = ${JSON.stringify(PAGE_ORIGIN)};`;

/** One function around them keeps their names out of the page. */
const inPage = (...scripts: string[]) => `(() => {\n${[CONSTANT, ...scripts].join("\n")}})()`;

export const PAGE_SCRIPT = inPage(browserKeys, mainPage);
export const FRAME_SCRIPTS = {
  isolated: inPage(browserKeys, frame),
  // WebRTC looks up ".local" names by multicast, past the proxy and the content policy. A name can carry mail text.
  shared: "delete window.RTCPeerConnection; delete window.webkitRTCPeerConnection;",
};
