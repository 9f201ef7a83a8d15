import type { Editor } from "@tiptap/core";
import { NodeSelection } from "@tiptap/pm/state";
import { CONTENT_PX, SizedImage } from "../editor/pictureNode";
import { PictureView } from "./PictureView";
import { maxWidth, setPictureWidth, stepWidth } from "./widths";

interface SelectedImage {
  position: number;
  width: number | null;
}

function selectedImage({ selection }: Editor["state"]): SelectedImage | null {
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== "image") return null;
  return { position: selection.from, width: selection.node.attrs.width };
}

function resize(editor: Editor, direction: 1 | -1): boolean {
  const image = selectedImage(editor.state);
  if (!image) return false;
  const element = editor.view.nodeDOM(image.position);
  const picture = element instanceof Element ? element.querySelector("img") : null;
  const current = image.width ?? (picture?.getBoundingClientRect().width || CONTENT_PX);
  setPictureWidth(editor, image.position, stepWidth(current, direction, maxWidth(editor)));
  return true;
}

function focusBar(editor: Editor): boolean {
  const image = selectedImage(editor.state);
  const element = image && editor.view.nodeDOM(image.position);
  const first =
    element instanceof Element ? element.querySelector<HTMLElement>("[data-picture-bar] button") : null;
  first?.focus();
  return first !== null;
}

/** A picture in the editor, with handles and a bar for resizing it. */
export const ResizableImage = SizedImage.extend({
  // The editor renders once before its node views exist, and only they know which pictures may load.
  renderHTML: () => ["img"],
  addNodeView() {
    const { editor } = this;
    return ({ node, getPos }) => new PictureView(editor, node, getPos);
  },
  addKeyboardShortcuts() {
    return {
      "Alt-ArrowRight": () => resize(this.editor, 1),
      "Alt-ArrowLeft": () => resize(this.editor, -1),
      "Alt-F10": () => focusBar(this.editor),
    };
  },
});
