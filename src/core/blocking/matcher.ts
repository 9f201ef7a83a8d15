import { isSameOrSubdomain, normalizeSender } from "../../common/addresses";
import type { BlockEntry } from "../../common/records/blocking";
import { senderDomain } from "./blockPattern";

/** Finds the block that covers a sender. The tag in an address such as `ann+news@example.org` doesn't count. */
export class BlockMatcher {
  private readonly addresses: Map<string, BlockEntry>;
  private readonly domains: BlockEntry[];

  constructor(entries: readonly BlockEntry[]) {
    const addresses = entries.filter((entry) => entry.kind === "address");
    this.addresses = new Map(addresses.map((entry) => [entry.pattern, entry]));
    this.domains = entries.filter((entry) => entry.kind === "domain");
  }

  match(email: string | undefined): BlockEntry | null {
    const address = normalizeSender(email);
    if (!address) return null;
    const domain = senderDomain(address);
    return (
      this.addresses.get(address) ??
      this.domains.find((entry) => isSameOrSubdomain(domain, entry.pattern)) ??
      null
    );
  }
}
