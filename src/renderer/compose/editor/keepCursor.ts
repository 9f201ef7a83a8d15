import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/**
 * Who comes back to the text, as after a dialog or the lock, goes on where they were. The browser puts the cursor at the
 * start, and on a slow machine the toolkit takes that for the user's wish.
 */
export const KeepCursor = Extension.create({
  name: "keepCursor",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          // A press in the text puts the cursor there.
          focus: (view) => void (view.dom.matches(":active") || view.focus()),
        },
      },
    }),
  ],
});
