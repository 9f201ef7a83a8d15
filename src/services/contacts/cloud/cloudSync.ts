import type { ContactInput, GoogleSyncState, GraphSyncState } from "../../../common/records/contacts";

/** The changes that a provider reports since the last run. */
export interface CloudSyncResult<State = GoogleSyncState | GraphSyncState> {
  upserts: ContactInput[];
  /** Ids of contacts that are gone. */
  deletes: string[];
  /** Collections that were listed in full: any contact missing from the list was deleted. */
  fullCollections: string[];
  state: State;
}

/** One collection as far as it was read. */
export interface CollectionListing {
  upserts: ContactInput[];
  deletes: string[];
  photos: [ContactInput, address: string][];
  isFullListing: boolean;
  /** Lets the next run fetch only the changes. */
  nextSyncToken?: string;
}

/** The result of a run that has read these collections. */
export function joinListings<State>(
  listings: Record<string, CollectionListing>,
  state: State,
): CloudSyncResult<State> {
  const read = Object.entries(listings);
  return {
    upserts: read.flatMap(([, { upserts }]) => upserts),
    deletes: read.flatMap(([, { deletes }]) => deletes),
    fullCollections: read.flatMap(([name, { isFullListing }]) => (isFullListing ? name : [])),
    state,
  };
}

export const emptyListing = (isFullListing: boolean): CollectionListing => ({
  upserts: [],
  deletes: [],
  photos: [],
  isFullListing,
});
