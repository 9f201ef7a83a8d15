/*
 * Lets the main thread call the slow mail cryptography in a worker.
 */
import { exposeToMainThread } from "../workerThreads/exposeToMainThread";
import { mailCrypto } from "./mailCrypto";

exposeToMainThread(mailCrypto);
