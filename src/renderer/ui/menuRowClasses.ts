/** The classes of a menu row; also used by panels that aren't a `Menu`. */
export const MENU_ROW_CLASSES =
  "flex w-full items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left text-sm focus-visible:outline-none";
