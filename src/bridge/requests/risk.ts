export interface RiskRequests {
  /** Addresses that the user has written to, answered or keeps in an address book. */
  known(): string[];
}
