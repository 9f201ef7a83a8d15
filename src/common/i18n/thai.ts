import type { Catalogue } from "./catalogue";
import { joinGroups } from "./joinGroups";
import { ai } from "./th/ai";
import { aiPage } from "./th/aiPage";
import { compose } from "./th/compose";
import { contacts } from "./th/contacts";
import { editor } from "./th/editor";
import { feedback } from "./th/feedback";
import { inbox } from "./th/inbox";
import { list } from "./th/list";
import { notices } from "./th/notices";
import { plugins } from "./th/plugins";
import { reader } from "./th/reader";
import { security } from "./th/security";
import { settings } from "./th/settings";
import { setup } from "./th/setup";
import { shell } from "./th/shell";
import { signature } from "./th/signature";
import { tracking } from "./th/tracking";
import { whatsNew } from "./th/whatsNew";

/** The Thai texts; a key that is missing here shows in English. */
export const THAI: Catalogue = joinGroups(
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
