import { ai } from "./en/ai";
import { aiPage } from "./en/aiPage";
import { compose } from "./en/compose";
import { contacts } from "./en/contacts";
import { editor } from "./en/editor";
import { feedback } from "./en/feedback";
import { inbox } from "./en/inbox";
import { list } from "./en/list";
import { notices } from "./en/notices";
import { plugins } from "./en/plugins";
import { reader } from "./en/reader";
import { security } from "./en/security";
import { settings } from "./en/settings";
import { setup } from "./en/setup";
import { shell } from "./en/shell";
import { signature } from "./en/signature";
import { tracking } from "./en/tracking";
import { whatsNew } from "./en/whatsNew";
import { joinGroups } from "./joinGroups";

/** Every text that the program shows, by its key. */
export const ENGLISH = joinGroups(
  ai,
  aiPage,
  compose,
  contacts,
  editor,
  feedback,
  inbox,
  list,
  notices,
  plugins,
  reader,
  security,
  settings,
  setup,
  shell,
  signature,
  tracking,
  whatsNew,
);
export type MessageKey = keyof typeof ENGLISH;
