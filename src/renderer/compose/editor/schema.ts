import { type AnyExtension, getSchema } from "@tiptap/core";
import Subscript from "@tiptap/extension-subscript";
import Superscript from "@tiptap/extension-superscript";
import { Table, TableRow } from "@tiptap/extension-table";
import TextAlign from "@tiptap/extension-text-align";
import StarterKit from "@tiptap/starter-kit";
import { SignatureBlock } from "../signature/signatureNode";
import { AnswerInQuote } from "./answerInQuote";
import { KeepCursor } from "./keepCursor";
import { LineBreak } from "./lineBreak";
import { ListLettering } from "./numberedLists";
import { DivLine, Indent, TextDirection } from "./paragraphs";
import { SizedImage } from "./pictureNode";
import { QuotedLines } from "./quotedLines";
import { Cell, HeaderCell } from "./tableCells";
import { TextFormatting, TextStyleFont } from "./textFormatting";
import { WebLink } from "./webLink";
import { WriteBeside } from "./writeBeside";

/** The content that a message can hold. The order here sets the order of styles on an element. */
export const EXTENSIONS: AnyExtension[] = [
  StarterKit.configure({ link: false, trailingNode: false, hardBreak: false }),
  LineBreak,
  QuotedLines,
  // The keys of later extensions come first.
  AnswerInQuote,
  // The mark that holds fonts, sizes and colours, then its attributes and commands.
  TextStyleFont,
  TextFormatting,
  TextAlign.configure({ types: ["heading", "paragraph"] }),
  Subscript,
  Superscript,
  Indent,
  TextDirection,
  ListLettering,
  DivLine,
  WebLink,
  SizedImage,
  Table.configure({ resizable: false, HTMLAttributes: {} }),
  TableRow,
  HeaderCell,
  Cell,
  SignatureBlock,
  WriteBeside,
  KeepCursor,
];

export const SCHEMA = getSchema(EXTENSIONS);
