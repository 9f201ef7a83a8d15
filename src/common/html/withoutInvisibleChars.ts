const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\p{Cf}\u2800\x00-\x08\x0e-\x1f\x7f-\x9f]/gu;

/** Removes invisible characters, which could hide the meaning of a text from every check. */
export const withoutInvisibleChars = (text: string): string => text.replace(INVISIBLE, "");

/**
 * Removes the characters that reverse text: attackers use them to show "fdp.exe" as "exe.pdf", and they
 * affect the text that follows too. Also removes null characters, which stop a notification from being shown.
 */
export const withoutBidiOverrides = (text: string): string => text.replace(/[\0\u202d\u202e]/g, "");
