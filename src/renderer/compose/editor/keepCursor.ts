import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/**
 * Restores the cursor when the editor gets the focus back, such as after a dialog or the lock. The browser
 * puts the cursor at the start, and on a slow machine the toolkit mistakes that for the user's choice.
 */
export const KeepCursor = Extension.create({
  name: "keepCursor",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          // A click in the text sets the cursor itself.
          focus: (view) => void (view.dom.matches(":active") || view.focus()),
        },
      },
    }),
  ],
});
