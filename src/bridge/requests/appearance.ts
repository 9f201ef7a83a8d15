import type { AppearanceAnswer, AppearanceRequest } from "../../common/records/shell";

export interface AppearanceRequests {
  /** Matches the window's own colours to the page's theme. The answer says whether the window can be translucent. */
  apply(request: AppearanceRequest): AppearanceAnswer;
}
