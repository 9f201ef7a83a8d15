/** The data that the thread needs to fold a database's write-ahead log into its file. */
export interface WriteAheadLog {
  path: string;
  /** The pragmas that open the encrypted file. */
  pragmas: readonly string[];
  /** One of the values below, in memory that both threads share. */
  state: Int32Array<SharedArrayBuffer>;
}

/** CLOSING means that the database is about to be closed, so no checkpoint may start. */
export const [IDLE, CHECKPOINTING, CLOSING] = [0, 1, 2] as const;
