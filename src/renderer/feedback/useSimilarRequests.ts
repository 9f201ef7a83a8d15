import { useEffect, useState } from "react";
import type { FeatureRequestItem } from "../../common/records/reports";
import { showResponse } from "../ui/showResponse";
import { featureRequests } from "./featureRequests";

const DEBOUNCE_MS = 300;
export const TITLE_MIN = 4;

/** Finds requests similar to the one being written, to avoid duplicates. One that the board has named comes first. */
export function useSimilarRequests(title: string, duplicate: FeatureRequestItem | undefined) {
  const [found, setFound] = useState<FeatureRequestItem[]>([]);
  const [newVotes, setNewVotes] = useState<Record<string, Pick<FeatureRequestItem, "votes" | "voted">>>({});
  const [voting, setVoting] = useState<ReadonlySet<string>>(new Set());
  const trimmedTitle = title.trim();

  useEffect(() => {
    if (trimmedTitle.length < TITLE_MIN) return setFound([]);
    let stop = () => {};
    const timer = setTimeout(() => {
      stop = showResponse(featureRequests.findSimilar(trimmedTitle), setFound);
    }, DEBOUNCE_MS);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [trimmedTitle]);

  /** Adds or withdraws the user's vote. */
  async function vote({ id, voted }: FeatureRequestItem): Promise<void> {
    setVoting((ids) => new Set(ids).add(id));
    try {
      const votes = await (voted ? featureRequests.unvote(id) : featureRequests.vote(id));
      setNewVotes((all) => ({ ...all, [id]: votes }));
    } finally {
      setVoting((ids) => new Set([...ids].filter((other) => other !== id)));
    }
  }

  const similar = (duplicate ? [duplicate] : found).map((item) => ({ ...item, ...newVotes[item.id] }));
  return { similar, voting, vote };
}
