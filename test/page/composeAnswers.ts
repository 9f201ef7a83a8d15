import type { ContactSuggestion } from "../../src/common/records/contacts";
import type { Draft } from "../../src/common/records/drafts";
import type { Answers, FakeCore } from "./fakeCore";

/** Drafts, and the people and files that go into them. */
export function composeAnswers(core: FakeCore) {
  const { box } = core;
  const drafts = new Map<string, Draft>();

  /** The people of the mailbox whose name or address has a word that begins so. */
  function suggest(prefix: string): ContactSuggestion[] {
    const people = new Map(box.messages.flatMap(({ from }) => (from ? [[from.email, from]] : [])));
    return [...people.values()]
      .filter(({ name, email }) =>
        `${name} ${email}`
          .toLowerCase()
          .split(/\s+/)
          .some((word) => word.startsWith(prefix.toLowerCase())),
      )
      .slice(0, 8)
      .map((person, i) => ({
        ...person,
        weight: 1,
        lastUsedAt: "",
        source: i % 2 ? "carddav" : "mail",
        sources: [],
        photo: null,
        company: "",
      }));
  }

  function newDraft(accountId: string, changes: Partial<Draft> = {}): Draft {
    return {
      id: `draft${core.nextId()}`,
      accountId,
      identityEmail: box.accounts.find(({ id }) => id === accountId)!.email,
      to: [],
      cc: [],
      bcc: [],
      subject: "",
      html: "<p></p>",
      text: "",
      attachments: [],
      inReplyTo: null,
      references: [],
      threadId: null,
      tracking: { pixel: false, links: false, mdn: false },
      sendAt: null,
      remoteDraftId: null,
      updatedAt: new Date().toISOString(),
      secure: null,
      ...changes,
    };
  }

  return {
    compose: {
      newDraft: (accountId: string) => newDraft(accountId),
      quoteFor: (messageId: string, mode: string) => {
        const message = box.messages.find(({ id }) => id === messageId)!;
        return newDraft(message.accountId, {
          to: mode === "forward" || !message.from ? [] : [message.from],
          subject: `${mode === "forward" ? "Fwd" : "Re"}: ${message.subject}`,
          html: `<p></p><blockquote>${message.snippet}</blockquote>`,
        });
      },
      saveDraft: (draft: Draft) => {
        drafts.set(draft.id, draft);
        return draft;
      },
      getDraft: (id: string) => drafts.get(id) ?? null,
      deleteDraft: (id: string) => void drafts.delete(id),
      openDraft: () => newDraft(box.accounts[0]!.id, { subject: "Offer for the summer house" }),
      discardMessage: () => {},
      send: (draft: Draft) => {
        drafts.set(draft.id, draft);
        return { undoUntil: new Date(Date.now() + 10_000).toISOString() };
      },
      cancelSend: () => true,
      changeFrom: (draft: Draft, accountId: string, identityEmail: string) => ({
        ...draft,
        accountId,
        identityEmail,
      }),
      suggest: (prefix: string) => suggest(prefix),
      pickFiles: () => [
        {
          filename: "Floor plan.pdf",
          mimeType: "application/pdf",
          path: "/home/me/plan.pdf",
          size: 1_840_000,
        },
        { filename: "Terrace.jpg", mimeType: "image/jpeg", path: "/home/me/terrace.jpg", size: 4_200_000 },
      ],
      pickImage: () => null,
      fileSizes: (paths: string[]) => paths.map(() => 50_000),
      saveFile: (filename: string, mimeType: string, bytes: Uint8Array) => ({
        filename,
        mimeType,
        path: `/compose/${filename}`,
        size: bytes.length,
      }),
      holdPictures: () => {},
      releasePictures: () => {},
      sizeLimit: () => ({ bytes: 26_214_400, source: "estimated", provider: null, domain: "example.com" }),
    },
    templates: { list: () => [], save: (template: object) => ({ ...template, id: `t${core.nextId()}` }) },
  } satisfies Answers;
}
