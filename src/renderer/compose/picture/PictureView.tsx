import "./picture.css";
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import type { NodeView } from "@tiptap/pm/view";
import { createRoot, type Root } from "react-dom/client";
import { PLACEHOLDER_PICTURE } from "../../mailHtml/pictures";
import { PictureControls } from "./PictureControls";
import { mayShowPicture } from "./remotePictures";

/**
 * Draws a picture in the editor. Quoted mail can hold a great many, so each uses plain DOM elements and gets
 * its controls only when it is selected.
 */
export class PictureView implements NodeView {
  readonly dom = document.createElement("span");
  readonly image = this.dom.appendChild(document.createElement("img"));
  private controls: { root: Root; holder: HTMLElement } | null = null;

  constructor(
    readonly editor: Editor,
    public node: Node,
    readonly getPosition: () => number | undefined,
  ) {
    this.dom.className = "nuvelo-image";
    this.image.draggable = true;
    this.image.dataset.dragHandle = "";
    this.image.addEventListener("error", () => this.toggleAltText(true));
    this.draw();
  }

  update(node: Node): boolean {
    if (node.type !== this.node.type) return false;
    this.node = node;
    this.draw();
    this.drawControls();
    return true;
  }

  /** Shows the given width during a drag, otherwise the width stored in the message. */
  setDisplayWidth(width: number | null): void {
    if (width) this.image.width = width;
    else this.image.removeAttribute("width");
    this.image.style.width = width ? `${width}px` : "";
    const { width: stored, height } = this.node.attrs;
    this.image.style.maxHeight = height && width === stored ? `${height}px` : "";
  }

  /** Shows the alt text of a picture that is blocked or fails to load, as the reader does. */
  private toggleAltText(isMissing: boolean): void {
    const altText = isMissing ? (this.node.attrs.alt ?? "").trim() : "";
    this.dom.classList.toggle("is-blocked", isMissing);
    if (isMissing) this.image.src = PLACEHOLDER_PICTURE;
    if (altText) this.dom.dataset.altText = altText;
    else delete this.dom.dataset.altText;
  }

  private draw(): void {
    const { src, alt, title, width } = this.node.attrs;
    const shown = Boolean(src) && mayShowPicture(src, this.editor);
    this.toggleAltText(!shown);
    if (shown && this.image.getAttribute("src") !== src) this.image.src = src;
    this.image.alt = alt ?? "";
    if (title) this.image.title = title;
    else this.image.removeAttribute("title");
    this.setDisplayWidth(width);
  }

  selectNode(): void {
    if (!this.editor.isEditable) return;
    this.dom.classList.add("is-active");
    const holder = document.createElement("span");
    holder.contentEditable = "false";
    this.controls = { holder: this.dom.appendChild(holder), root: createRoot(holder) };
    this.drawControls();
  }

  private drawControls(): void {
    this.controls?.root.render(<PictureControls view={this} node={this.node} />);
  }

  deselectNode(): void {
    this.dom.classList.remove("is-active");
    const { controls } = this;
    this.controls = null;
    controls?.holder.remove();
    // React may be rendering at this moment.
    queueMicrotask(() => controls?.root.unmount());
  }

  stopEvent(event: Event): boolean {
    return event.target instanceof Element && this.controls?.holder.contains(event.target) === true;
  }

  ignoreMutation(): boolean {
    return true;
  }

  destroy(): void {
    this.deselectNode();
  }
}
