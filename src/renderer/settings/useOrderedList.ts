import { useEffect, useState } from "react";
import { create } from "zustand";
import { showFailure } from "../toasts/showFailure";

interface ListRequests<Item> {
  list(): Promise<Item[]>;
  save(item: Item): Promise<Item>;
  delete(id: string): Promise<void>;
  reorder(ids: string[]): Promise<void>;
}

export interface OrderedList<Item> {
  items: Item[];
  /** The item in the form, as the user has changed it. A new one has no id yet. */
  edited: Item | null;
  edit(item: Item | null): void;
  /** Also closes the item's form, once the core has saved it. */
  save(item: Item): Promise<void>;
  remove(id: string): void;
  /** Swaps the item with the one above (-1) or below (1). */
  move(index: number, step: 1 | -1): void;
}

/** The item in each list's form. A half-written one is still there after a look at the mail. */
const useEdited = create<Record<string, unknown>>(() => ({}));

/** A list that the core keeps in the user's own order. */
export function useOrderedList<Item extends { id: string }>(
  name: string,
  requests: ListRequests<Item>,
): OrderedList<Item> {
  const [items, setItems] = useState<Item[]>([]);
  const reload = () => requests.list().then(setItems, showFailure);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the requests are always the same
  useEffect(() => void reload(), []);
  const edited = useEdited((all) => all[name] ?? null) as Item | null;
  const edit = (item: Item | null) => useEdited.setState({ [name]: item });
  return {
    items,
    // It may have been deleted with its account.
    edited: edited?.id === "" || items.some(({ id }) => id === edited?.id) ? edited : null,
    edit,
    async save(item) {
      try {
        await requests.save(item);
      } catch (error) {
        showFailure(error);
        return;
      }
      await reload();
      // The user may have begun to edit another one meanwhile.
      if ((useEdited.getState()[name] as Item | null)?.id === item.id) edit(null);
    },
    remove: (id) => void requests.delete(id).then(reload, showFailure),
    move(index, step) {
      const order = items.toSpliced(index, 1).toSpliced(index + step, 0, items[index]!);
      setItems(order);
      requests.reorder(order.map(({ id }) => id)).catch((error: unknown) => {
        showFailure(error);
        void reload();
      });
    },
  };
}
