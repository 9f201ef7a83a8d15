import { ChevronUp } from "lucide-react";
import type { FeatureRequestItem } from "../../common/records/reports";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";

interface SimilarRequestsProps {
  title: string;
  requests: readonly FeatureRequestItem[];
  /** The requests with a vote in flight. */
  votingIds: ReadonlySet<string>;
  onVote: (request: FeatureRequestItem) => void;
}

export function SimilarRequests({ title, requests, votingIds, onVote }: SimilarRequestsProps) {
  const t = useT();
  return (
    <section aria-live="polite" className="rounded-lg border px-3 py-2.5">
      <h3 className="pb-1 text-xs font-medium text-muted">{title}</h3>
      <ul>
        {requests.map((request) => (
          <li key={request.id} className="flex items-center gap-3 py-1">
            <span className="min-w-0 flex-1 wrap-anywhere">{request.title}</span>
            <Button
              size="sm"
              variant={request.voted ? "primary" : "plain"}
              icon={ChevronUp}
              aria-pressed={request.voted}
              aria-label={t(request.voted ? "fr.unvote" : "fr.upvote", {
                title: request.title,
                n: request.votes,
              })}
              disabled={votingIds.has(request.id)}
              onClick={() => onVote(request)}
            >
              {request.votes}
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}
