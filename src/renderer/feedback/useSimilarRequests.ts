import { useEffect, useState } from "react";
import type { FeatureRequestItem } from "../../common/records/reports";
import { showResponse } from "../ui/showResponse";
import { featureRequests } from "./featureRequests";

const DEBOUNCE_MS = 300;
export const TITLE_MIN = 4;

/** Finds requests similar to the one being written, to avoid duplicates. */
export function useSimilarRequests(title: string, isDuplicate: boolean) {
  const [similar, setSimilar] = useState<FeatureRequestItem[]>([]);
  const [voting, setVoting] = useState<ReadonlySet<string>>(new Set());
  const trimmedTitle = title.trim();

  useEffect(() => {
    // Keep showing the duplicate that the board reported.
    if (isDuplicate) return;
    if (trimmedTitle.length < TITLE_MIN) return setSimilar([]);
    let stop = () => {};
    const timer = setTimeout(() => {
      stop = showResponse(featureRequests.findSimilar(trimmedTitle), setSimilar);
    }, DEBOUNCE_MS);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [trimmedTitle, isDuplicate]);

  /** Adds or withdraws the user's vote. */
  async function vote({ id, voted }: FeatureRequestItem): Promise<void> {
    setVoting((ids) => new Set(ids).add(id));
    try {
      const newVotes = await (voted ? featureRequests.unvote(id) : featureRequests.vote(id));
      setSimilar((list) => list.map((item) => (item.id === id ? { ...item, ...newVotes } : item)));
    } finally {
      setVoting((ids) => new Set([...ids].filter((other) => other !== id)));
    }
  }

  return { similar, setSimilar, voting, vote };
}
