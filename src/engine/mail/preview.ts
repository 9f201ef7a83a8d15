import { open } from "node:fs/promises";
import { basename } from "node:path";
import type { Attachment } from "../../common/records/messages";
import { isDangerousFile, isWebPageFile } from "../../core/risk/attachments";
import { isProgramFile } from "../../core/risk/programFile";
import type { SecondaryWindow } from "../../desktop/desktop";
import type { EngineDeps, EngineService } from "../context";
import type { ReceivedFiles } from "./content";

interface PlainCopy {
  attachment: Attachment;
  path: string;
}

type OpenResult = "external" | "unavailable";
type PreviewResult = OpenResult | "window";

/** Shows received files: PDF in a window of its own, everything else with the system's program for it. */
export class Preview implements EngineService {
  private readonly viewers = new Map<string, SecondaryWindow>();
  private locked = false;

  constructor(
    private readonly deps: Pick<EngineDeps, "desktop" | "automated" | "window">,
    private readonly files: Pick<ReceivedFiles, "plainPath">,
  ) {}

  async preview(id: string): Promise<PreviewResult> {
    const copy = await this.files.plainPath(id);
    if (!copy || this.locked) return "unavailable";
    // Check the bytes: a file named as a PDF may be a web page with scripts.
    if ((await firstBytes(copy.path)).includes("%PDF-")) {
      this.openViewer(copy);
      return "window";
    }
    return this.openOutside(copy);
  }

  async open(id: string): Promise<OpenResult> {
    const copy = await this.files.plainPath(id);
    return copy && !this.locked ? this.openOutside(copy) : "unavailable";
  }

  /** The viewers show mail content too, so they are hidden while the program is locked. */
  onLockChanged(locked: boolean): void {
    this.locked = locked;
    for (const viewer of this.viewers.values()) {
      if (locked) viewer.hide();
      else viewer.focus();
    }
    // The user has just unlocked the main window, and may be typing there.
    if (!locked && this.viewers.size > 0) this.deps.window()?.show();
  }

  /** A stranger's program or script is never started; it can still be saved. */
  private async openOutside({ attachment, path }: PlainCopy): Promise<OpenResult> {
    const { filename, mimeType } = attachment;
    // A web page disguised as another type is suspicious.
    const isDisguised =
      isWebPageFile(filename) && !/^text|html|xml|octet-stream|multipart|message/i.test(mimeType);
    if (isDangerousFile(filename, mimeType) || isDisguised) return "unavailable";
    if (await isProgramFile(path)) return "unavailable";
    // In an automated run no other program is opened.
    if (this.deps.automated) return "external";
    return (await this.deps.desktop.openPath(path)) === "" ? "external" : "unavailable";
  }

  private openViewer({ attachment, path }: PlainCopy): void {
    const shown = this.viewers.get(attachment.id);
    if (shown && !shown.destroyed) {
      shown.focus();
      return;
    }
    const title = attachment.filename || basename(path);
    const viewer = this.deps.desktop.openPdfViewer({
      path,
      title: `${title} — Nuvelo Mail`,
      width: 1000,
      height: 820,
      background: "#525659",
    });
    this.viewers.set(attachment.id, viewer);
    viewer.onClosed(() => this.viewers.delete(attachment.id));
  }
}

async function firstBytes(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(1024), 0, 1024, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
