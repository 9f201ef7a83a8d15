/** These functions run in the page while a message is written. Each is serialised separately. */

interface PageUnderTest {
  nuveloSend: (text: string) => void;
  /** Milliseconds from each key to the frame that shows it. */
  keyTimes: number[];
  /** Characters sent to the core in each second. */
  sent: Map<number, number>;
}

/** Pastes a quoted 100 KB newsletter and `pictureBytes` of embedded pictures; returns the quote's length. */
export function pasteMail(pictureBytes: number): number {
  const side = 800;
  const canvas = Object.assign(document.createElement("canvas"), { width: side, height: side });
  const context = canvas.getContext("2d")!;
  const noise = context.createImageData(side, side);
  let pictures = "";
  while (pictures.length * 0.75 < pictureBytes) {
    for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
    context.putImageData(noise, 0, 0);
    pictures += `<p><img src="${canvas.toDataURL("image/png")}" width="300"></p>`;
  }
  const story =
    '<td style="padding:12px"><h2 style="color:#223">A story</h2>' +
    `<p><span style="color:#444444">${"Words of a newsletter that nobody reads to its end. ".repeat(6)}</span></p>` +
    '<p><a href="https://news.example/story">Read on</a></p></td>';
  const newsletter = `<table>${`<tr>${story}${story}</tr>`.repeat(105)}</table>`;
  const clipboardData = new DataTransfer();
  clipboardData.setData(
    "text/html",
    `<p>Hello</p>${pictures}<blockquote>${newsletter}</blockquote><p>End</p>`,
  );
  const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
  document.querySelector(".tiptap")!.dispatchEvent(event);
  return newsletter.length;
}

export function watchKeys(): void {
  const page = globalThis as unknown as PageUnderTest;
  const { nuveloSend: send } = page;
  page.keyTimes = [];
  page.sent = new Map();
  page.nuveloSend = (text) => {
    const second = Math.floor(performance.now() / 1000);
    page.sent.set(second, (page.sent.get(second) ?? 0) + text.length);
    send(text);
  };
  const { port1, port2 } = new MessageChannel();
  const waiting: number[] = [];
  // A message sent from a frame arrives once that frame is drawn.
  port1.onmessage = () => page.keyTimes.push(performance.now() - waiting.shift()!);
  window.addEventListener(
    "keydown",
    ({ timeStamp }) => {
      waiting.push(timeStamp);
      requestAnimationFrame(() => port2.postMessage(null));
    },
    true,
  );
}

export function typingResult(): { times: number[]; mostSent: number; totalSent: number } {
  const { keyTimes, sent } = globalThis as unknown as PageUnderTest;
  const bursts = [...sent.values()];
  return {
    times: keyTimes,
    mostSent: Math.max(...bursts),
    totalSent: bursts.reduce((sum, n) => sum + n, 0),
  };
}
