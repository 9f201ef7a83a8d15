/** A frame's first message to the page. With it comes a port that says "press", "tab" or "escape" when a person does that there. */
export const FRAME_INPUT = "nuvelo:frame-input";
