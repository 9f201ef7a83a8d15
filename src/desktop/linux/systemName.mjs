// Plain JavaScript, since the scripts need it before anything is built.
import { once } from "node:events";
import { createServer } from "node:net";

/**
 * Listens under a name that only one process can have. The system frees it when that one ends, however it ends. Null
 * when somebody has it.
 * @param {string} name
 * @param {(socket: import("node:net").Socket) => void} [onConnection]
 */
export async function takeName(name, onConnection) {
  const server = createServer(onConnection);
  try {
    await once(server.listen(`\0${name}`), "listening");
    return server;
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== "EADDRINUSE") throw error;
    return null;
  }
}
