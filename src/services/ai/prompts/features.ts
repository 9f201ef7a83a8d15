import type { AiTask, RewriteMode } from "../../../common/records/ai";
import type { AiTier } from "../provider";

/** A conversation prepared for a model: oldest first, without history that only repeats. */
export interface PromptThread {
  subject: string;
  messages: PromptMessage[];
}

export interface PromptMessage {
  from: string;
  to: string;
  date: string;
  text: string;
}

/** The input of each feature. The maker's gateway gets the same fields and writes its own prompt. */
export interface FeatureInputs {
  summary: { thread: PromptThread; language?: string };
  /** `me` is the user's name and address. `style`, also in `rewrite`, describes how the user writes. */
  draft: { instruction: string; thread?: PromptThread; me: string; style?: string };
  rewrite: { text: string; mode: RewriteMode; instruction?: string; style?: string };
  translate: { text: string; target: string };
  /** Gives each message a `PriorityLabel`. */
  classify: { messages: MessageToLabel[]; oneWord?: boolean };
  nlSearch: { query: string; today: string };
  askInbox: { question: string; passages: Passage[]; language: string };
  /** Finds the tasks, meetings and deadlines in a message. */
  actions: { message: Omit<PromptMessage, "to"> & { subject: string }; today: string };
  style: { samples: string[] };
}
export type AiFeature = keyof FeatureInputs;

export interface MessageToLabel {
  id: string;
  from: string;
  subject: string;
  snippet: string;
  isList: boolean;
  toMe: boolean;
}

export interface Passage {
  id: string;
  from: string;
  date: string;
  subject: string;
  excerpt: string;
}

/** One request to a model, whatever the provider. */
export type AiCall = {
  [F in AiFeature]: {
    feature: F;
    input: FeatureInputs[F];
    /** Whether to use the provider's cheaper or its standard model. By default, the feature decides. */
    tier?: AiTier;
    /** The answer replaces the user's text, so refuse the call rather than shorten the text. */
    refuseIfTooLong?: boolean;
    /**
     * What the answer is for, if not for the feature itself, such as a plug-in's summary. Local AI chooses its model by
     * it.
     */
    task?: AiTask;
    /** Started by the program or a plug-in, not by the user. */
    unasked?: boolean;
    /** Cancels the call if its model runs on this computer. */
    signal?: AbortSignal;
  };
}[AiFeature];
