import type { SelectionNotify, SelectionRequest, XEvent } from "x11";
import type { Clipboard } from "../desktop";
import type { Display } from "./display";

const READ_TIMEOUT_MS = 1000;

/** The X clipboard: the program that copied last owns it and hands the text to others on request. */
export class XClipboard implements Clipboard {
  private readonly window: number;
  private text = "";
  private isOwner = false;

  constructor(private readonly display: Display) {
    this.window = display.x.AllocID();
    display.x.CreateWindow(this.window, display.root, 0, 0, 1, 1);
    display.onEvent((event) => this.onSelectionEvent(event));
  }

  write(text: string): void {
    this.text = text;
    this.isOwner = true;
    this.display.x.SetSelectionOwner(this.window, this.display.atoms.CLIPBOARD);
  }

  clear(): void {
    this.text = "";
    this.isOwner = false;
    this.display.x.SetSelectionOwner(0, this.display.atoms.CLIPBOARD);
  }

  /** "" when the clipboard holds no text or its owner doesn't answer. */
  read(): Promise<string> {
    if (this.isOwner) return Promise.resolve(this.text);
    const { CLIPBOARD, UTF8_STRING, NUVELO_SELECTION } = this.display.atoms;
    return new Promise((resolve) => {
      const finish = (text: string) => {
        clearTimeout(timer);
        stop();
        resolve(text);
      };
      const timer = setTimeout(() => finish(""), READ_TIMEOUT_MS);
      const stop = this.display.onEvent(async (event) => {
        if (event.name !== "SelectionNotify") return;
        const { requestor, property } = event as SelectionNotify;
        if (requestor !== this.window) return;
        finish(
          property === 0
            ? ""
            : (await this.display.readProperty(this.window, "NUVELO_SELECTION")).toString("utf8"),
        );
      });
      this.display.x.ConvertSelection(this.window, CLIPBOARD, UTF8_STRING, NUVELO_SELECTION);
    });
  }

  private onSelectionEvent(event: XEvent): void {
    if (event.name === "SelectionClear") this.isOwner = false;
    if (event.name !== "SelectionRequest") return;
    const request = event as SelectionRequest;
    const { ATOM, TARGETS, UTF8_STRING } = this.display.atoms;
    const { x } = this.display;
    const { requestor, target } = request;
    const property = request.property || target;
    const known = target === TARGETS || target === UTF8_STRING;
    if (target === TARGETS) x.ChangeProperty(0, requestor, property, ATOM, 32, [TARGETS, UTF8_STRING]);
    if (target === UTF8_STRING)
      x.ChangeProperty(0, requestor, property, UTF8_STRING, 8, Buffer.from(this.text));
    x.SendEvent(requestor, 0, 0, {
      name: "SelectionNotify",
      requestor,
      target,
      selection: request.selection,
      time: request.time,
      property: known ? property : 0,
    });
  }
}
