import type {
  FeatureBoardResult,
  FeatureRequestInput,
  FeatureRequestItem,
  FeatureRequestOutcome,
} from "../../common/records/reports";

export interface FeedbackRequests {
  similar(title: string): FeatureBoardResult<FeatureRequestItem[]>;
  submit(input: FeatureRequestInput): FeatureBoardResult<FeatureRequestOutcome>;
  vote(id: string): FeatureBoardResult<{ votes: number; voted: boolean }>;
  unvote(id: string): FeatureBoardResult<{ votes: number; voted: boolean }>;
}
