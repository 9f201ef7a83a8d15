import type { Display } from "./display";

/**
 * Covers the window with its background colour while its page doesn't respond. This is enabled while the program is
 * locked, since such a page can't hide the mail that it shows.
 */
export class PageCover {
  private isEnabled = false;
  private isUnresponsive = false;
  private uncover: (() => void) | null = null;

  constructor(
    private readonly display: Display,
    private readonly window: { readonly windowId: number | null; readonly background: string },
  ) {}

  setEnabled(isEnabled: boolean): void {
    this.isEnabled = isEnabled;
    this.update();
  }

  setUnresponsive(isUnresponsive: boolean): void {
    this.isUnresponsive = isUnresponsive;
    this.update();
  }

  private update(): void {
    const { windowId, background } = this.window;
    if (this.isEnabled && this.isUnresponsive && windowId !== null) {
      const argb = Number.parseInt(`ff${background.slice(1, 7)}`, 16);
      this.uncover ??= this.display.cover(windowId, argb);
    } else {
      this.uncover?.();
      this.uncover = null;
    }
  }
}
