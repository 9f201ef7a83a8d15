import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import {
  AlignCenter,
  AlignJustify,
  AlignLeft,
  AlignRight,
  Baseline,
  Bold,
  ChevronDown,
  Code,
  Ellipsis,
  IndentDecrease,
  IndentIncrease,
  Italic,
  List,
  ListOrdered,
  type LucideIcon,
  Minus,
  PilcrowLeft,
  Redo2,
  RemoveFormatting,
  SquareCode,
  Strikethrough,
  Subscript,
  Superscript,
  Table,
  TextQuote,
  Type,
  Underline,
  Undo2,
} from "lucide-react";
import type { MessageKey } from "../../../common/i18n/english";
import { useT } from "../../i18n/useT";
import {
  FONT_FAMILIES,
  type Font,
  fontByStack,
  fontLabel,
  NAMED_SIZES,
  normalizeHex,
  PX_SIZES,
  sizePx,
} from "../editor/formats";
import { ColorPanel } from "./ColorPanel";
import { Pop, PopItem } from "./Pop";
import { ToolbarButton, ToolbarSeparator } from "./ToolbarButton";
import { useRovingToolbar } from "./useRovingToolbar";

const ALIGNMENTS = [
  ["left", AlignLeft],
  ["center", AlignCenter],
  ["right", AlignRight],
  ["justify", AlignJustify],
] as const;

const ACTIVE = [
  "bold",
  "italic",
  "underline",
  "strike",
  "orderedList",
  "bulletList",
  "blockquote",
  "superscript",
  "subscript",
  "code",
  "codeBlock",
] as const;

/** What the tools show of the text at the cursor. */
function readState(editor: Editor) {
  const style = editor.getAttributes("textStyle");
  return {
    canUndo: editor.can().undo(),
    canRedo: editor.can().redo(),
    fontFamily: (style.fontFamily as string | null) ?? null,
    fontSize: sizePx(style.fontSize),
    colour: normalizeHex(style.color),
    highlight: normalizeHex(style.backgroundColor),
    alignment: ALIGNMENTS.find(([name]) => editor.isActive({ textAlign: name }))?.[0] ?? "left",
    rightToLeft: editor.isActive("paragraph", { dir: "rtl" }) || editor.isActive("heading", { dir: "rtl" }),
    active: ACTIVE.filter((name) => editor.isActive(name)),
  };
}
type ToolState = ReturnType<typeof readState>;
type Run = (command: (chain: ChainedCommands) => ChainedCommands) => void;

interface MenuProps {
  state: ToolState;
  run: Run;
}

interface FormatToolbarProps {
  editor: Editor;
  defaultFont: Font;
  defaultSizePx: number;
}

export function FormatToolbar({ editor, defaultFont, defaultSizePx }: FormatToolbarProps) {
  const t = useT();
  const roving = useRovingToolbar();
  const state = useEditorState({ editor, selector: ({ editor }) => readState(editor) });
  const run: Run = (command) => command(editor.chain().focus()).run();

  const tool = (Icon: LucideIcon, label: MessageKey, command: Parameters<Run>[0], name?: string) => (
    <ToolbarButton
      label={t(label)}
      pressed={name === undefined ? undefined : (state.active as string[]).includes(name)}
      onClick={() => run(command)}
    >
      <Icon aria-hidden />
    </ToolbarButton>
  );

  return (
    <div
      role="toolbar"
      aria-label={t("editor.toolbar")}
      className="flex shrink-0 flex-wrap items-center border-b px-2 py-1"
      {...roving}
    >
      <ToolbarButton
        label={t("editor.undo")}
        disabled={!state.canUndo}
        onClick={() => run((chain) => chain.undo())}
      >
        <Undo2 aria-hidden />
      </ToolbarButton>
      <ToolbarButton
        label={t("editor.redo")}
        disabled={!state.canRedo}
        onClick={() => run((chain) => chain.redo())}
      >
        <Redo2 aria-hidden />
      </ToolbarButton>
      <ToolbarSeparator />
      <FontMenu state={state} run={run} defaultFont={defaultFont} />
      <SizeMenu state={state} run={run} defaultSizePx={defaultSizePx} />
      <ToolbarSeparator />
      {tool(Bold, "editor.bold", (chain) => chain.toggleBold(), "bold")}
      {tool(Italic, "editor.italic", (chain) => chain.toggleItalic(), "italic")}
      {tool(Underline, "editor.underline", (chain) => chain.toggleUnderline(), "underline")}
      <ColorMenu state={state} run={run} />
      <AlignMenu state={state} run={run} />
      <ToolbarSeparator />
      {tool(ListOrdered, "editor.numbered", (chain) => chain.toggleOrderedList(), "orderedList")}
      {tool(List, "editor.bullets", (chain) => chain.toggleBulletList(), "bulletList")}
      {tool(IndentDecrease, "editor.outdent", (chain) => chain.outdent())}
      {tool(IndentIncrease, "editor.indent", (chain) => chain.indent())}
      {tool(TextQuote, "editor.quote", (chain) => chain.toggleBlockquote(), "blockquote")}
      {tool(Strikethrough, "editor.strike", (chain) => chain.toggleStrike(), "strike")}
      <MoreMenu state={state} run={run} />
      {tool(RemoveFormatting, "editor.clear", (chain) => chain.clearFormatting())}
    </div>
  );
}

const Down = () => <ChevronDown aria-hidden className="size-3! opacity-70" />;

function FontMenu({ state, run, defaultFont }: MenuProps & { defaultFont: Font }) {
  const t = useT();
  const current = state.fontFamily ? fontByStack(state.fontFamily) : defaultFont;
  const name = current ? fontLabel(current, t) : state.fontFamily?.split(",")[0]?.replace(/["']/g, "").trim();
  const trigger = (
    <>
      <span className="w-20 truncate text-left" style={{ fontFamily: (current ?? defaultFont).stack }}>
        {name}
      </span>
      <Down />
    </>
  );
  return (
    <Pop label={t("editor.font")} trigger={trigger}>
      {(close) =>
        FONT_FAMILIES.map((font) => (
          <PopItem
            key={font.id}
            ticked={font === current}
            style={{ fontFamily: font.stack }}
            onPick={() => {
              run((chain) =>
                font === defaultFont ? chain.unsetFontFamily() : chain.setFontFamily(font.stack),
              );
              close();
            }}
          >
            {fontLabel(font, t)}
          </PopItem>
        ))
      }
    </Pop>
  );
}

function SizeMenu({ state, run, defaultSizePx }: MenuProps & { defaultSizePx: number }) {
  const t = useT();
  const size = state.fontSize ?? defaultSizePx;
  const named = NAMED_SIZES.find(({ px }) => px === size);
  const trigger = (
    <>
      <Type aria-hidden />
      {!named && size}
      <Down />
    </>
  );
  return (
    <Pop label={t("editor.size")} trigger={trigger}>
      {(close) => {
        const pick = (px: number, isDefault: boolean) => () => {
          run((chain) => (isDefault ? chain.unsetFontSize() : chain.setFontSize(`${px}px`)));
          close();
        };
        return (
          <>
            {NAMED_SIZES.map(({ id, labelKey, px }) => (
              <PopItem
                key={id}
                ticked={named?.id === id}
                style={{ fontSize: Math.min(px, 22) }}
                onPick={pick(px, px === defaultSizePx)}
              >
                {t(labelKey)}
              </PopItem>
            ))}
            <hr className="mx-2 my-1" />
            {PX_SIZES.map((px) => (
              <PopItem key={px} ticked={!named && px === size} onPick={pick(px, false)}>
                {t("editor.size.px", { n: px })}
              </PopItem>
            ))}
          </>
        );
      }}
    </Pop>
  );
}

function ColorMenu({ state, run }: MenuProps) {
  const t = useT();
  const trigger = (
    <span className="relative grid place-items-center">
      <Baseline aria-hidden className="size-4" />
      <span
        className="absolute inset-x-0 bottom-0 h-0.75 rounded-full"
        style={{ background: state.colour ?? "currentColor" }}
      />
    </span>
  );
  return (
    <Pop label={t("editor.color")} trigger={trigger} role="dialog">
      {(close) => {
        const apply = (command: Parameters<Run>[0]) => {
          run(command);
          close();
        };
        return (
          <div className="flex">
            <ColorPanel
              title={t("editor.colorText")}
              current={state.colour}
              onPick={(colour) => apply((chain) => chain.setColor(colour))}
              onRemove={() => apply((chain) => chain.unsetColor())}
            />
            <ColorPanel
              title={t("editor.colorHighlight")}
              current={state.highlight}
              onPick={(colour) => apply((chain) => chain.setBackground(colour))}
              onRemove={() => apply((chain) => chain.unsetBackground())}
            />
          </div>
        );
      }}
    </Pop>
  );
}

function AlignMenu({ state, run }: MenuProps) {
  const t = useT();
  const Current = ALIGNMENTS.find(([name]) => name === state.alignment)![1];
  return (
    <Pop label={t("editor.align")} trigger={<Current aria-hidden />}>
      {(close) =>
        ALIGNMENTS.map(([name, Icon]) => (
          <PopItem
            key={name}
            ticked={name === state.alignment}
            onPick={() => {
              run((chain) => (name === "left" ? chain.unsetTextAlign() : chain.setTextAlign(name)));
              close();
            }}
          >
            <Icon aria-hidden className="size-4" />
            {t(`editor.align.${name}`)}
          </PopItem>
        ))
      }
    </Pop>
  );
}

const MORE: [MessageKey, LucideIcon, (typeof ACTIVE)[number] | null, Parameters<Run>[0]][] = [
  ["editor.superscript", Superscript, "superscript", (chain) => chain.toggleSuperscript()],
  ["editor.subscript", Subscript, "subscript", (chain) => chain.toggleSubscript()],
  ["editor.code", Code, "code", (chain) => chain.toggleCode()],
  ["editor.codeBlock", SquareCode, "codeBlock", (chain) => chain.toggleCodeBlock()],
  ["editor.hr", Minus, null, (chain) => chain.setHorizontalRule()],
  ["editor.table", Table, null, (chain) => chain.insertTable({ rows: 3, cols: 3, withHeaderRow: false })],
];

function MoreMenu({ state, run }: MenuProps) {
  const t = useT();
  return (
    <Pop label={t("editor.more")} trigger={<Ellipsis aria-hidden />} align="end">
      {(close) => {
        const pick = (command: Parameters<Run>[0]) => () => {
          run(command);
          close();
        };
        return (
          <>
            {MORE.map(([label, Icon, name, command]) => (
              <PopItem
                key={label}
                ticked={name !== null && state.active.includes(name)}
                onPick={pick(command)}
              >
                <Icon aria-hidden className="size-4" />
                {t(label)}
              </PopItem>
            ))}
            <PopItem
              ticked={state.rightToLeft}
              onPick={pick((chain) => chain.setTextDirection(state.rightToLeft ? "ltr" : "rtl"))}
            >
              <PilcrowLeft aria-hidden className="size-4" />
              {t("editor.rtl")}
            </PopItem>
          </>
        );
      }}
    </Pop>
  );
}
