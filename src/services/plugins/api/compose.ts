import { z } from "zod";
import type { OperationAttachment, RendererOp } from "../../../common/plugins/messages";
import { cleanBase64 } from "../base64";
import { type Caller, type HostMethod, type HostMethods, invalid, method, runInWindow } from "./method";
import { base64Length, fileName, lenientParameters, parameters, text, truncatedText } from "./parameters";

const ATTACHMENT_MAX = 10 * 1024 * 1024;
const READ_CHUNK_MAX = 8 * 1024 * 1024;
const RECIPIENTS_MAX = 50;

/** Selects the composer; defaults to the one that was opened last. */
const draftParameter = { draftId: z.string().optional().catch(undefined) };
const draftOf = ({ draftId }: { draftId?: string }, { activeDraftId }: Caller) => ({
  draftId: draftId || activeDraftId,
});

/** The domains that the plug-in may reach. The window needs them to clean its HTML. */
const domainsOf = ({ plugin }: Caller) => ({ allowedDomains: plugin.manifest.allowedDomains });

const wholeNumber = (message: string, least: number, most: number) =>
  z.coerce.number(message).int(message).min(least, message).max(most, message);
const index = wholeNumber("index must be a non-negative integer", 0, 500);

const attachment = {
  filename: fileName("filename"),
  mimeType: text("mimeType", 100),
  base64: text("base64", base64Length(ATTACHMENT_MAX)),
};
async function checkedAttachment(given: OperationAttachment): Promise<OperationAttachment> {
  const { filename, mimeType } = given;
  const base64 = await cleanBase64(given.base64);
  if (base64 === null) throw invalid("base64 is not valid");
  return { filename, mimeType, base64 };
}

/** One address or a list of them. */
function addresses(field: string) {
  const message = `${field} must be email addresses`;
  const address = z
    .string(message)
    .max(320, message)
    .regex(/^[^\s@]+@[^\s@]+$/, message);
  const list = (given: unknown) => (given === undefined || given === null ? [] : [given].flat());
  return z.preprocess(list, z.array(address).max(RECIPIENTS_MAX, message));
}

/** The methods for mail that is being written. Only the user can send it. */
export const composeMethods: HostMethods = {
  "compose.insertText": draftMethod(
    "compose.insertText",
    { text: text("text", 200_000) },
    (params) => params,
  ),
  "compose.insertHtml": draftMethod(
    "compose.insertHtml",
    { html: text("html", 500_000) },
    ({ html }, caller) => ({
      html,
      ...domainsOf(caller),
    }),
  ),
  "compose.setSubject": draftMethod(
    "compose.setSubject",
    { subject: text("subject", 998) },
    (params) => params,
  ),
  "compose.getDraft": draftQuery("compose.getDraft"),
  "compose.listAttachments": draftQuery("compose.listAttachments"),
  "compose.sizeLimit": draftQuery("compose.sizeLimit"),

  "compose.addAttachment": draftMethod("compose.addAttachment", attachment, async (params) => ({
    attachment: await checkedAttachment(params),
  })),
  "compose.replaceAttachment": draftMethod(
    "compose.replaceAttachment",
    { index, ...attachment },
    async (params) => ({ index: params.index, attachment: await checkedAttachment(params) }),
  ),
  "compose.removeAttachment": draftMethod("compose.removeAttachment", { index }, (params) => params),
  "compose.readAttachment": draftMethod(
    "compose.readAttachment",
    {
      offset: wholeNumber("offset must be a non-negative integer", 0, Number.MAX_SAFE_INTEGER).optional(),
      length: wholeNumber(`length must be 1..${READ_CHUNK_MAX}`, 1, READ_CHUNK_MAX).optional(),
      index,
    },
    ({ index, offset, length }) => {
      const isSlice = offset !== undefined || length !== undefined;
      return { index, ...(isSlice && { range: { offset: offset ?? 0, length: length ?? READ_CHUNK_MAX } }) };
    },
  ),

  "compose.open": method(
    "compose.modify",
    "anytime",
    lenientParameters({
      to: addresses("to"),
      cc: addresses("cc"),
      subject: truncatedText(998),
      text: truncatedText(200_000),
      html: truncatedText(500_000),
      accountId: z.string().optional().catch(undefined),
    }),
    ({ subject = "", ...rest }, caller) =>
      runInWindow({ kind: "compose.open", subject, ...rest, ...domainsOf(caller) }),
  ),
};

type Fields<Kind> = Omit<Extract<RendererOp, { kind: Kind }>, "kind" | "draftId">;

/** A method that changes or reads one letter. `fieldsOf` returns what the window needs to know besides the letter. */
function draftMethod<Kind extends RendererOp["kind"], S extends z.ZodRawShape>(
  kind: Kind,
  shape: S,
  fieldsOf: (params: z.output<z.ZodObject<S>>, caller: Caller) => Fields<Kind> | Promise<Fields<Kind>>,
): HostMethod {
  const schema = parameters(kind, { ...shape, ...draftParameter });
  return method("compose.modify", "anytime", schema, async (checked, caller) => {
    const params = checked as z.output<z.ZodObject<S>> & { draftId?: string };
    const fields = await fieldsOf(params, caller);
    return runInWindow({ kind, ...fields, ...draftOf(params, caller) } as RendererOp);
  });
}

/** A method whose only parameter is the draft. */
function draftQuery(kind: "compose.getDraft" | "compose.listAttachments" | "compose.sizeLimit"): HostMethod {
  return method("compose.modify", "anytime", lenientParameters(draftParameter), (params, caller) =>
    runInWindow({ kind, ...draftOf(params, caller) }),
  );
}
