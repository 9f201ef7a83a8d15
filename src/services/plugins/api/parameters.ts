import { z } from "zod";
import { safeFileName } from "../../../core/files/fileNames";

/** The kinds of parameters that methods share. Strict ones name the field that is wrong. */

export const parameters = <S extends z.ZodRawShape>(method: string, shape: S) =>
  z.object(shape, `${method}: params must be an object`);

/** For methods that accept any input; invalid values count as omitted. */
export const lenientParameters = <S extends z.ZodRawShape>(shape: S) =>
  z.preprocess((given) => (z.object({}).safeParse(given).success ? given : {}), z.object(shape));

export const noParameters = z.unknown();

export const text = (field: string, longest: number) =>
  z
    .string({
      error: ({ input }) =>
        `${field} ${input === undefined || input === null ? "is required" : "must be a string"}`,
    })
    .max(longest, `${field} is longer than ${longest} characters`);

/** Whatever the caller gave, or nothing. */
export const anything = z.unknown().optional();

/** Text that is truncated if it is too long. */
export const truncatedText = (longest: number) =>
  z
    .string()
    .transform((given) => given.slice(0, longest))
    .optional()
    .catch(undefined);

/** A whole number from a number or numeric text; a missing value or 0 gives the default. */
export const clampedInteger = (least: number, most: number, usual: number) =>
  anything.transform((given) => Math.trunc(Math.min(most, Math.max(least, Number(given) || usual))));

export const fileName = (field: string) => text(field, 255).transform(safeFileName);

/** The maximum length of the base64 text for this many bytes. */
export const base64Length = (bytes: number): number => Math.ceil((bytes * 4) / 3) + 4;
