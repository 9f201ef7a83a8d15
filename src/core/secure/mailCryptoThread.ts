import { serveWork } from "../workerThreads/serveWork";
import { mailCrypto } from "./mailCrypto";

serveWork(mailCrypto);
