import { ArrowDown, ArrowUp, Pencil, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../i18n/useT";
import { useAccount } from "../people/usePeople";
import { askConfirm } from "../ui/ask";
import { Chip } from "../ui/Chip";
import { IconButton } from "../ui/IconButton";
import type { OrderedList } from "./useOrderedList";

interface OrderedRowProps {
  list: OrderedList<{ id: string }>;
  index: number;
  /** What deleting it asks. */
  deleteQuestion: string;
  onEdit: () => void;
  children: ReactNode;
}

/** The tools at the end of a row that can be moved, edited and deleted. */
export function OrderedRow({ list, index, deleteQuestion, onEdit, children }: OrderedRowProps) {
  const t = useT();
  const remove = async () => {
    if (await askConfirm(deleteQuestion, t("common.delete"))) list.remove(list.items[index]!.id);
  };
  return (
    <div className="flex items-center gap-3 py-2.5">
      {children}
      <div className="flex shrink-0">
        <IconButton
          icon={ArrowUp}
          label={t("common.moveUp")}
          disabled={index === 0}
          onClick={() => list.move(index, -1)}
        />
        <IconButton
          icon={ArrowDown}
          label={t("common.moveDown")}
          disabled={index === list.items.length - 1}
          onClick={() => list.move(index, 1)}
        />
        <IconButton icon={Pencil} label={t("common.edit")} onClick={onEdit} />
        <IconButton icon={Trash2} label={t("common.delete")} onClick={() => void remove()} />
      </div>
    </div>
  );
}

/** The account that something is for; null stands for all of them. */
export function AccountChip({ accountId }: { accountId: string | null }) {
  const t = useT();
  const account = useAccount(accountId);
  if (accountId === null) return <Chip>{t("tracking.allAccounts")}</Chip>;
  return <Chip color={account?.color}>{account?.displayName ?? t("common.unknownAccount")}</Chip>;
}
