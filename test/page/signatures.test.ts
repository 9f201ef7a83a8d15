import type { Locator } from "playwright-core";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import type { Identity } from "../../src/common/records/accounts";
import { core, openPage, page } from "./openPage";

/** Making a signature in the settings. */

const first = (account = "a1"): Identity => core.program.store.getAccount(account)!.identities[0]!;
const radio = (name: string) => page.getByRole("radio", { name, exact: true });
const button = (name: string | RegExp) => page.getByRole("button", { name });
const openSignatures = async () => {
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Signatures" }).click();
  await page.getByText("Each address has its own signature.").waitFor();
};
const saved = (account?: string) => expect.poll(() => first(account));

/** A single-colour picture, filled completely or only in the middle. */
function picture(width: number, height: number, [red, green, blue]: number[], onClear = false): string {
  const png = new PNG({ width, height });
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const isClear = onClear && (x < width / 4 || x > (width * 3) / 4);
      png.data.set([red!, green!, blue!, isClear ? 0 : 255], (y * width + x) * 4);
    }
  }
  return `data:image/png;base64,${PNG.sync.write(png).toString("base64")}`;
}
const choose = (dataUrl: string) =>
  core.answer("compose:pickImage", () => ({ dataUrl, filename: "Logo.png" }));

test("a filled-in form becomes a signature with a logo and a photo, and other addresses get its design", async () => {
  await openPage();
  await openSignatures();
  await page.getByLabel("Job title / position").fill("Architect");
  // A drawing without a size of its own is drawn as large as a logo may be.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 30 10"><path fill="red" d="M0 0h30v10H0"/></svg>`;
  choose(`data:image/svg+xml;base64,${btoa(drawing)}`);
  await button("Upload image…").first().click();
  await saved().toMatchObject({ signatureDetails: { logo: { width: 180, height: 60 } } });
  const logo = PNG.sync.read(Buffer.from(first().signatureDetails!.logo!.dataUrl.split(",")[1]!, "base64"));
  expect([...logo.data.subarray(0, 4)]).toEqual([255, 0, 0, 255]);
  choose(picture(1200, 400, [200, 60, 60]));
  await button("Replace").click();
  await page.getByText("Image resized to 600 × 200 px").waitFor();
  choose(picture(4000, 3000, [60, 120, 200]));
  await button("Upload image…").click();
  await page.getByText("Image resized to 192 × 192 px").waitFor();
  await radio("Photo card").click();
  await saved().toMatchObject({
    signatureMode: "designer",
    signatureDesign: "photo",
    signatureDetails: {
      jobTitle: "Architect",
      logo: { width: 180, height: 60 },
      photo: { width: 80, height: 80 },
    },
  });
  expect(first().signatureHtml.match(/<img/g)).toHaveLength(2);

  await page.getByLabel("Company").fill("Riverside");
  await button("Apply this signature design to…").click();
  await page.getByRole("checkbox", { name: /studio@/ }).click();
  await button("Apply to 1").click();
  await page.getByText("Design applied to 1 identities").waitFor();
  const copy = first("a2");
  expect(copy.signatureDetails).toMatchObject({ company: "Riverside", email: "studio@riverside.example" });
  expect(copy.signatureText).toContain("studio@riverside.example");
});

test("in the dark preview, pictures keep their colours", async () => {
  await openPage();
  await openSignatures();
  choose(picture(300, 100, [255, 0, 0]));
  await button("Upload image…").first().click();
  await radio("Dark").click();
  const paper = page.locator(".signature-paper[data-inverted]");
  const pixel = async (target: Locator) => {
    const { data, width, height } = PNG.sync.read(await target.screenshot());
    return [...data.subarray(((height >> 1) * width + 5) * 4).subarray(0, 3)];
  };
  expect(await pixel(paper.locator("img"))).toEqual([255, 0, 0]);
  expect(Math.max(...(await pixel(paper)))).toBeLessThan(40);
});

test("the logo of a written signature shows the width of the picture that replaced it", async () => {
  await openPage();
  await openSignatures();
  await button("Start from blank").click();
  await button("OK").click();
  const width = page.getByLabel("Width (px)");
  choose(picture(1200, 400, [200, 60, 60]));
  await button("Choose logo…").click();
  await expect.poll(() => width.inputValue()).toBe("120");
  choose(picture(80, 40, [200, 60, 60]));
  await button("Replace").click();
  await expect.poll(() => width.inputValue()).not.toBe("120");
  await saved().toMatchObject({ signatureLogo: { width: Number(await width.inputValue()) } });
});

test("a dark logo on a transparent background gets a white plate, and a refused picture changes nothing", async () => {
  await openPage();
  await openSignatures();
  choose(picture(300, 100, [20, 20, 30], true));
  await button("Upload image…").first().click();
  await page.getByText("it now sits on a white plate").waitFor();
  const plate = page.getByRole("switch", { name: /White background/ });
  expect(await plate.getAttribute("aria-checked")).toBe("true");
  core.answer("compose:pickImage", () => ({ error: "not-image" }));
  await button("Replace").click();
  await page.getByText("That file is not an image").waitFor();
  expect(await plate.getAttribute("aria-checked")).toBe("true");
  await plate.click();
  await page.getByText("it may vanish in dark mode").waitFor();
  await saved().toMatchObject({ signatureDetails: { logo: { plate: false, darkOnTransparent: true } } });
});

test("the see-through corner of a large logo becomes white, not black", async () => {
  await openPage();
  await openSignatures();
  const png = new PNG({ width: 600, height: 300 });
  // Noise compresses badly as PNG, so the logo is saved as JPEG.
  for (const [i] of png.data.entries()) png.data[i] = i % 4 === 3 ? 255 : Math.random() * 255;
  for (let y = 0; y < 20; y++) png.data.fill(0, y * 2400, y * 2400 + 80);
  choose(`data:image/png;base64,${PNG.sync.write(png).toString("base64")}`);
  await button("Upload image…").first().click();
  await saved().toMatchObject({ signatureDetails: { logo: { dataUrl: /^data:image\/jpeg/ } } });
  const logo = PNG.sync.read(await page.locator(".signature-paper img").first().screenshot());
  const corner = logo.data.subarray(0, 3);
  expect(Math.min(...corner)).toBeGreaterThan(240);
});

test("a design can be edited freely, sanitises pasted HTML, and can be restored from its form", async () => {
  await openPage();
  await openSignatures();
  await page.getByLabel("Job title / position").fill("Architect");
  await button("Customize this design").click();
  await button("OK").click();
  const region = page.getByRole("textbox", { name: "Signature" });
  await region.getByText("Architect").dblclick();
  await button("Bold").click();
  await page.evaluate(`(() => {
    const data = new DataTransfer();
    data.setData("text/html", '<form>Log in <input type="password"></form><i style="position:fixed;inset:0">Hi</i>');
    const event = new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true });
    const input = new InputEvent("beforeinput", { inputType: "insertFromPaste", dataTransfer: data, bubbles: true, cancelable: true });
    document.activeElement.dispatchEvent(event);
    document.activeElement.dispatchEvent(input);
  })()`);
  expect(await region.locator("input, form").count()).toBe(0);
  const outside = await page.evaluate(
    `document.elementFromPoint(5, 5)?.closest(".signature-paper") !== null`,
  );
  expect(outside).toBe(false);
  await saved().toMatchObject({ signatureMode: "html", signatureHtml: expect.stringContaining("Log in") });

  await button(/^Back to the designer/).click();
  await button("OK").click();
  await saved().toMatchObject({
    signatureMode: "designer",
    signatureText: expect.stringContaining("Architect"),
  });
  expect(await page.getByLabel("Job title / position").inputValue()).toBe("Architect");
});

test.each([
  ["a designed one", { signatureMode: "designer", signatureHtml: "<table></table>" }, "Full name"],
  ["one with a layout", { signatureHtml: "<table><tr><td>Ann</td></tr></table>" }, "Remove formatting"],
  ["a plain one", { signatureHtml: "<p>Ann</p>" }, "Clear signature"],
] as const)("%s from an older version opens in an editor that keeps its layout", async (_, fields, sign) => {
  await openPage({}, {}, ({ program: { store } }) => {
    const account = store.getAccount("a1")!;
    store.upsertAccount({ ...account, identities: [{ ...account.identities[0]!, ...fields }] });
  });
  await openSignatures();
  await page.getByLabel(sign).first().waitFor();
});

test("the last edit is kept when the page is left immediately", async () => {
  await openPage();
  await openSignatures();
  await button("Start from blank").click();
  await button("OK").click();
  await page.getByRole("textbox", { name: "Signature" }).click();
  await page.keyboard.type("Ann, ann.example");
  await page.getByRole("button", { name: "General" }).click();
  await saved().toMatchObject({ signatureMode: "custom", signatureText: "Ann, ann.example" });
});

test("an edit made as the app lock engaged is saved once it is lifted", async () => {
  await openPage();
  await openSignatures();
  await page.getByLabel("Company").fill("Riverside");
  core.program.lock.lock();
  const pin = page.getByRole("textbox", { name: "PIN" });
  await pin.waitFor();
  await page.waitForTimeout(600);
  await pin.fill("1234");
  await page.keyboard.press("Enter");
  await saved().toMatchObject({ signatureDetails: { company: "Riverside" } });
});

test("a signature can't cover the letter that contains it", async () => {
  await openPage({}, {}, ({ program: { store } }) => {
    const account = store.getAccount("a1")!;
    const signatureHtml = '<div style="position:fixed;inset:0;background:red">Hi</div>';
    store.upsertAccount({ ...account, identities: [{ ...account.identities[0]!, signatureHtml }] });
  });
  await page.locator("[data-id]").first().waitFor();
  await page.keyboard.press("c");
  await page.locator(".tiptap [data-zm47-signature]").waitFor({ state: "attached" });
  await page.getByRole("textbox", { name: "Subject" }).click();
});
