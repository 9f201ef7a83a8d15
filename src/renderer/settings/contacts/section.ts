import { Contact } from "lucide-react";
import type { Section } from "../section";
import { ContactsPage } from "./ContactsPage";

export const contacts: Section = {
  id: "contacts",
  icon: Contact,
  Page: ContactsPage,
  settings: [
    {
      id: "contactsSync",
      label: "contacts.sync.title",
      hint: "contacts.sync.hint",
      keywords: ["contacts.suggestions", "contacts.serverUrl"],
    },
    {
      id: "contactsImport",
      label: "contacts.import.title",
      keywords: ["contacts.export", "contacts.import.formats"],
    },
    { id: "contactsRemove", label: "contacts.remove.title" },
  ],
};
