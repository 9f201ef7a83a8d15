import { serveWork } from "../threads/serveWork";
import { mailCrypto } from "./mailCrypto";

serveWork(mailCrypto);
