import type { ComposeSettings } from "../../common/records/settings";
import { useStore } from "../store/store";
import { DEFAULT_FONT, type Font, fontById, NORMAL_SIZE_PX, sizePx } from "./editor/formats";
import type { MailTextStyle } from "./emailHtml";

export interface ComposeTextStyle {
  font: Font;
  sizePx: number;
  /** A CSS colour, or empty for the page's own. */
  color: string;
}

export function textStyleOf(settings: ComposeSettings | undefined): ComposeTextStyle {
  return {
    font: fontById(settings?.fontFamily ?? "") ?? DEFAULT_FONT,
    sizePx: sizePx(settings?.fontSize) || NORMAL_SIZE_PX,
    color: settings?.color ?? "",
  };
}

export const useComposeTextStyle = () => textStyleOf(useStore((state) => state.settings?.compose));

export const mailTextStyle = ({ font, sizePx, color }: ComposeTextStyle): MailTextStyle => ({
  fontFamily: font.stack,
  fontSizePx: sizePx,
  color: color || null,
});
