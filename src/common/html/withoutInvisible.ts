const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\p{Cf}\u2800\x00-\x08\x0e-\x1f\x7f-\x9f]/gu;

/** A text as a reader sees it: characters that show nothing could hide what it says from every check. */
export const withoutInvisible = (text: string): string => text.replace(INVISIBLE, "");

/**
 * A text in the order in which it is written: strangers have "fdp.exe" shown as "exe.pdf", and what follows it too. Nor
 * does it hold the null character, with which no notification can be shown.
 */
export const withoutReversal = (text: string): string => text.replace(/[\0\u202d\u202e]/g, "");
