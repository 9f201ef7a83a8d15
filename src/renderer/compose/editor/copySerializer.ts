import { DOMSerializer, type Fragment } from "@tiptap/pm/model";
import { dataUrlOf } from "../pagePictures";
import { SCHEMA } from "./schema";

/** Embeds the pictures in copied content, so that other programs can paste them too. */
export class CopySerializer extends DOMSerializer {
  constructor() {
    super(DOMSerializer.nodesFromSchema(SCHEMA), DOMSerializer.marksFromSchema(SCHEMA));
  }

  override serializeFragment(
    fragment: Fragment,
    options?: { document?: Document },
    target?: HTMLElement | DocumentFragment,
  ): HTMLElement | DocumentFragment {
    const copy = super.serializeFragment(fragment, options, target);
    for (const picture of copy.querySelectorAll("img")) {
      picture.setAttribute("src", dataUrlOf(picture.getAttribute("src") ?? ""));
    }
    return copy;
  }
}
