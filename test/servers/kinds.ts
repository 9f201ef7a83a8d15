import type { ServerOptions } from "./mailServers";

const BASICS = "IMAP4rev1 LITERAL+ IDLE NAMESPACE SPECIAL-USE AUTH=PLAIN";

/** The kinds of IMAP server that sync is tested against. */
export const SERVER_KINDS = {
  dovecot: {},
  /** Like Gmail, it counts changes but doesn't report which mail was deleted. */
  "no-qresync": { capabilities: `${BASICS} ENABLE MOVE UIDPLUS CONDSTORE LIST-EXTENDED LIST-STATUS` },
  cyrus: { cyrus: true },
  /** Moves only by copying, can't expunge single messages and counts no changes. */
  old: { capabilities: BASICS },
} satisfies Record<string, ServerOptions>;

export type ServerKind = keyof typeof SERVER_KINDS;
