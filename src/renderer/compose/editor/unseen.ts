import { Node } from "@tiptap/core";

/** Mail keeps lines from its readers, such as a newsletter's preview: quoting it must not bring them out. */
export const Unseen = Node.create({
  name: "unseen",
  parseHTML: () => [
    {
      tag: "[style]",
      priority: 200,
      ignore: true,
      getAttrs: ({ style }) => (style.display === "none" ? null : false),
    },
  ],
});
