/** What runs inside the page while a reply is written; each function travels there alone. */

interface PageUnderTest {
  mail: {
    compose: { newDraft(accountId: string): Promise<object>; saveDraft(draft: object): Promise<object> };
  };
  fakeCore: {
    box: { accounts: { id: string }[] };
    requests: { channel: string; args: unknown[] }[];
    emit(name: string, payload: object): void;
  };
  /** Milliseconds from each key to the frame that shows it. */
  keyTimes: number[];
}

/** Opens a reply that quotes a newsletter of 100 KB and holds embedded pictures of so many bytes. */
export async function openReply(pictureBytes: number): Promise<number> {
  const { mail, fakeCore } = globalThis as unknown as PageUnderTest;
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
  const draft = await mail.compose.newDraft(fakeCore.box.accounts[0]!.id);
  const html = `<p></p>${pictures}<blockquote>${newsletter}</blockquote>`;
  await mail.compose.saveDraft({ ...draft, id: "reply", html, inReplyTo: "a@b", subject: "Re: News" });
  fakeCore.emit("draft:open", { draftId: "reply" });
  return newsletter.length;
}

export function watchKeys(): void {
  const times: number[] = [];
  Object.assign(globalThis, { keyTimes: times });
  const { port1, port2 } = new MessageChannel();
  const waiting: number[] = [];
  // A message sent from a frame arrives once that frame is drawn.
  port1.onmessage = () => times.push(performance.now() - waiting.shift()!);
  window.addEventListener(
    "keydown",
    ({ timeStamp }) => {
      waiting.push(timeStamp);
      requestAnimationFrame(() => port2.postMessage(null));
    },
    true,
  );
}

export function typingResult(): { times: number[]; savedBytes: number[] } {
  const { keyTimes, fakeCore } = globalThis as unknown as PageUnderTest;
  const saves = fakeCore.requests.filter(({ channel }) => channel === "compose:saveDraft").slice(1);
  return { times: keyTimes, savedBytes: saves.map(({ args }) => JSON.stringify(args).length) };
}
