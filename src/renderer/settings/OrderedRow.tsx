import { ArrowDown, ArrowUp, Pencil, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../i18n/useT";
import { useAccount } from "../people/usePeople";
import { askConfirm } from "../ui/ask";
import { Chip } from "../ui/Chip";
import { classes } from "../ui/classes";
import { IconButton } from "../ui/IconButton";
import type { OrderedList } from "./useOrderedList";

interface OrderedRowsProps<Item> {
  list: OrderedList<Item>;
  /** Shown in place of the item being edited. A new one is shown last. */
  form: ReactNode;
  /** The text for an empty list. */
  emptyText: string;
  children: (item: Item, index: number) => ReactNode;
}

/** The rows of a list in the user's own order, one of which may be a form. */
export function OrderedRows<Item extends { id: string }>({
  list,
  form,
  emptyText,
  children,
}: OrderedRowsProps<Item>) {
  if (list.items.length === 0 && !list.edited) {
    return <p className="rounded-lg border border-dashed p-5 text-center text-sm text-muted">{emptyText}</p>;
  }
  return (
    <ol className="divide-y rounded-lg border px-4">
      {list.items.map((item, index) => (
        <li key={item.id}>{item.id === list.edited?.id ? form : children(item, index)}</li>
      ))}
      {list.edited?.id === "" && <li>{form}</li>}
    </ol>
  );
}

interface OrderedRowProps {
  list: OrderedList<{ id: string; name: string; accountId: string | null }>;
  index: number;
  /** What the item does or holds. */
  text: string;
  /** Shown beside the item's name. */
  detail?: ReactNode;
  isFaint?: boolean;
  /** The confirmation question for deleting the item. */
  deleteQuestion: string;
  /** A switch in front of the item. */
  children: ReactNode;
}

/** A row with buttons to move, edit and delete its item. */
export function OrderedRow({
  list,
  index,
  text,
  detail,
  isFaint,
  deleteQuestion,
  children,
}: OrderedRowProps) {
  const t = useT();
  const item = list.items[index]!;
  const remove = async () => {
    if (await askConfirm(deleteQuestion, t("common.delete"))) list.remove(item.id);
  };
  const last = list.items.length - 1;
  return (
    <fieldset aria-label={item.name} className="flex min-w-0 items-center gap-3 py-2.5">
      {children}
      <div className={classes("min-w-0 flex-1", isFaint && "opacity-55")}>
        <div className="flex items-center gap-2">
          <span className="truncate text-sm font-medium">{item.name}</span>
          <AccountChip accountId={item.accountId} />
          {detail}
        </div>
        <p data-tip={text} className="truncate text-xs text-muted">
          {text}
        </p>
      </div>
      <div className="flex shrink-0">
        <IconButton
          icon={ArrowUp}
          label={t("common.moveUp")}
          aria-disabled={index === 0}
          onClick={() => index > 0 && list.move(index, -1)}
        />
        <IconButton
          icon={ArrowDown}
          label={t("common.moveDown")}
          aria-disabled={index === last}
          onClick={() => index < last && list.move(index, 1)}
        />
        <IconButton icon={Pencil} label={t("common.edit")} onClick={() => list.edit(item)} />
        <IconButton icon={Trash2} label={t("common.delete")} onClick={() => void remove()} />
      </div>
    </fieldset>
  );
}

/** The account that an item applies to; null means all accounts. */
function AccountChip({ accountId }: { accountId: string | null }) {
  const t = useT();
  const account = useAccount(accountId);
  if (accountId === null) return <Chip>{t("tracking.allAccounts")}</Chip>;
  return <Chip color={account?.color}>{account?.displayName ?? t("common.unknownAccount")}</Chip>;
}
