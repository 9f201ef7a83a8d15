import type { TextsOf } from "../catalogue";
import type { security as english } from "../en/security";

export const security: TextsOf<typeof english> = {};
