import { useCallback, useEffect, useState } from "react";
import { showFailure } from "../toasts/showFailure";

interface ListRequests<Item> {
  list(): Promise<Item[]>;
  save(item: Item): Promise<Item>;
  delete(id: string): Promise<void>;
  reorder(ids: string[]): Promise<void>;
}

export interface OrderedList<Item> {
  items: Item[];
  /** Resolves to whether the core saved the item. */
  save(item: Item): Promise<boolean>;
  remove(id: string): void;
  /** Swaps the item with the one above (-1) or below (1). */
  move(index: number, step: 1 | -1): void;
}

/** A list that the core keeps in the user's own order. */
export function useOrderedList<Item extends { id: string }>(requests: ListRequests<Item>): OrderedList<Item> {
  const [items, setItems] = useState<Item[]>([]);
  const reload = useCallback(() => requests.list().then(setItems, showFailure), [requests]);
  useEffect(() => void reload(), [reload]);
  return {
    items,
    async save(item) {
      try {
        await requests.save(item);
      } catch (error) {
        showFailure(error);
        return false;
      }
      await reload();
      return true;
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
