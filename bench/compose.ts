import { onFakePages } from "./lib/fakePage";
import { openReply, typingResult, watchKeys } from "./page/typing";

interface Options {
  characters?: number;
  /** Between two keys. */
  pause?: number;
  pictures?: number;
}

const MB = 1024 * 1024;
const TEXT = "Thank you for the news, we would like to know more about it. ";

/** How soon a typed letter shows in a reply that holds much: the real page in a browser, saving as it goes. */
export async function run({ characters = 200, pause = 60, pictures = 10 }: Options = {}) {
  return onFakePages(async (open) => {
    const page = await open();
    const quoted = await page.evaluate(openReply, pictures * MB);
    const editor = page.locator(".tiptap");
    await editor.locator("table").waitFor();
    await page.waitForTimeout(2000);
    await editor.locator("p").first().click();
    await page.evaluate(watchKeys);
    for (let n = 0; n < characters; n++) await page.keyboard.type(TEXT[n % TEXT.length]!, { delay: pause });
    await page.waitForTimeout(3500);
    const { times, savedBytes } = await page.evaluate(typingResult);
    const sorted = [...times].sort((a, b) => a - b);
    const at = (part: number) => Math.round(sorted[Math.floor((sorted.length - 1) * part)]!);
    return {
      figures: {
        "key to painted frame p95 ms": at(0.95),
        "median ms": at(0.5),
        "slowest ms": at(1),
        "largest save KB": Math.round(Math.max(...savedBytes) / 1024),
      },
      beside: { keys: times.length, saves: savedBytes.length, "quoted KB": Math.round(quoted / 1024) },
    };
  });
}
