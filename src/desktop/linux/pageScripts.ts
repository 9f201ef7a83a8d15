import browserKeys from "./page/browserKeys.js?raw";
import frame from "./page/frame.js?raw";
import mainPage from "./page/mainPage.js?raw";
import { PAGE_ORIGIN } from "./pageServer";

/** The binding through which the page reports events to its window. Also declared in `page/globals.d.ts`. */
export const WINDOW_BINDING = "nuveloWindow";

const ORIGIN_DECLARATION = `const PAGE_ORIGIN = ${JSON.stringify(PAGE_ORIGIN)};`;

/** The wrapping function keeps the scripts' names out of the page's global scope. */
const inPage = (...scripts: string[]) => `(() => {\n${[ORIGIN_DECLARATION, ...scripts].join("\n")}})()`;

export const PAGE_SCRIPT = inPage(browserKeys, mainPage);
/** `isolated` runs out of the reach of a frame's own scripts, `shared` in the same context as they do. */
export const FRAME_SCRIPTS = {
  isolated: inPage(browserKeys, frame),
  // WebRTC looks up ".local" names by multicast, past the proxy and the content policy. A name can carry mail text.
  shared: "delete window.RTCPeerConnection; delete window.webkitRTCPeerConnection;",
};
