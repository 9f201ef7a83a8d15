import { errorText, isConnectionError } from "../../common/errors";
import type { Credentials, CredentialsSource } from "../mailProvider";

/** The account can't sign in at all: its password is gone, or the provider no longer renews its token. */
export class NoCredentialsError extends Error {}

/** Returns the current credentials. Tokens expire, so the source is asked again for each connection. */
export async function readCredentials(source: CredentialsSource): Promise<Credentials> {
  if (typeof source !== "function") return source;
  try {
    return await source();
  } catch (error) {
    throw isConnectionError(error) ? error : new NoCredentialsError(errorText(error), { cause: error });
  }
}
