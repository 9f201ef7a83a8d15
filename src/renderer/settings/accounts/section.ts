import { UsersRound } from "lucide-react";
import type { Section } from "../section";
import { AccountsPage } from "./AccountsPage";

export const accounts: Section = {
  id: "accounts",
  icon: UsersRound,
  Page: AccountsPage,
  settings: [
    { id: "accounts", label: "settings.accounts", keywords: ["settings.displayName"] },
    { id: "accountColor", label: "settings.accountColor", hint: "settings.accountColorHint" },
    { id: "accountShortName", label: "settings.shortName", hint: "settings.shortNameHint" },
    {
      id: "defaultSendAccount",
      label: "settings.defaultSendAccount",
      hint: "settings.defaultSendAccountHint",
    },
    {
      id: "identities",
      label: "settings.identities",
      hint: "settings.identitiesHint",
      keywords: ["settings.addAlias"],
    },
    {
      id: "accountTracking",
      label: "settings.trackingDefault",
      keywords: ["settings.requestMdn", "settings.disclosure"],
    },
  ],
};
