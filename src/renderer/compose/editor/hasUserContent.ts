import type { Node } from "@tiptap/pm/model";

/** Whether the text holds anything but the signature that came with it. */
export const hasUserContent = (text: Node): boolean =>
  text.children.some(
    (block) =>
      block.type.name !== "nuveloSignature" && (block.textContent.trim() !== "" || hasPicture(block)),
  );

function hasPicture(block: Node): boolean {
  return block.type.name === "image" || block.children.some(hasPicture);
}
