import { CodedError } from "../../common/codedError";
import type { ContactSyncErrorCode } from "../../common/records/contacts";

/** The server refused the account's password. */
export class CardDavAuthError extends CodedError {
  constructor(message = "The address-book server did not accept the account password.") {
    super("carddav-auth", message);
  }
}

/** No start address led to an address book. */
export class CardDavNotFoundError extends CodedError {
  constructor() {
    super("carddav-not-found", "No CardDAV address book was found for this account.");
  }
}

/** There seems to be an address-book server here, but it gets the password only once the user confirms it. */
export class CardDavUnconfirmedError extends CodedError {
  constructor(readonly address: string) {
    super("carddav-unconfirmed", "The address-book server has not been confirmed.");
  }
}

/** Google or Microsoft refused access to the contacts. */
export class ContactsScopeError extends CodedError {
  constructor(message: string) {
    super("contacts-scope", message);
  }
}

/** A server answered, but not with what was asked for. */
export class ContactsApiError extends Error {
  constructor(
    service: string,
    readonly status: number,
  ) {
    super(`${service} ${status}`);
  }
}

const CONNECTION_FAILED =
  /fetch failed|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EAI_AGAIN|AbortError|TimeoutError|network|socket/i;

/** The code that the settings page shows for a failed sync. */
export function errorCode(error: unknown): ContactSyncErrorCode {
  if (error instanceof CardDavAuthError) return "auth";
  if (error instanceof CardDavNotFoundError) return "not-found";
  if (error instanceof CardDavUnconfirmedError) return "unconfirmed";
  if (error instanceof ContactsScopeError) return "scope";
  if (error instanceof ContactsApiError) return "server";
  const { name, message, cause } = error instanceof Error ? error : new Error(String(error));
  const { code = "" } = (cause ?? {}) as { code?: string };
  return CONNECTION_FAILED.test(`${name} ${message} ${code}`) ? "network" : "server";
}
