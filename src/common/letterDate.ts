/**
 * A date and time in the text of a letter. Its readers may live abroad, so the year and the digits are the Western
 * ones, whatever calendar the writer's desktop uses.
 */
export const letterDate = (date: Date, locale: string): string =>
  date.toLocaleString(locale, { calendar: "gregory", numberingSystem: "latn" });
