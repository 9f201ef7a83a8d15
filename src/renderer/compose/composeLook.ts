import type { ComposeSettings } from "../../common/records/settings";
import { useStore } from "../store/store";
import { DEFAULT_FONT, type Font, fontById, NORMAL_SIZE_PX, sizePx } from "./editor/formats";
import type { MailLook } from "./emailHtml";

export interface ComposeLook {
  font: Font;
  sizePx: number;
  /** A CSS colour, or empty for the page's own. */
  color: string;
}

export function lookOf(settings: ComposeSettings | undefined): ComposeLook {
  return {
    font: fontById(settings?.fontFamily ?? "") ?? DEFAULT_FONT,
    sizePx: sizePx(settings?.fontSize) || NORMAL_SIZE_PX,
    color: settings?.color ?? "",
  };
}

export const useComposeLook = () => lookOf(useStore((state) => state.settings?.compose));

export const mailLook = ({ font, sizePx, color }: ComposeLook): MailLook => ({
  fontFamily: font.stack,
  fontSizePx: sizePx,
  color: color || null,
});
