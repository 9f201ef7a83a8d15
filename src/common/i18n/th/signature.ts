import type { TextsOf } from "../catalogue";
import type { signature as english } from "../en/signature";

export const signature: TextsOf<typeof english> = {};
