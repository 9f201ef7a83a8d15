import { htmlToText } from "../../common/html/htmlToText";
import { textToHtml } from "../../common/textToHtml";
import { newId, nowIso } from "../../core/ids";
import type { EngineContext } from "../context";
import type { Feature } from "../feature";

/** Stored pieces of mail that the composer inserts. */
export function templatesFeature({ store }: EngineContext) {
  return {
    requests: {
      templates: {
        list: (accountId?) => store.templates.list(accountId),
        save(template) {
          const stored = template.id ? store.templates.get(template.id) : null;
          const html = template.html || textToHtml(template.text);
          const saved = {
            ...template,
            id: template.id || newId(),
            name: template.name.trim() || "Untitled template",
            html,
            text: template.text || htmlToText(html),
            position: stored?.position ?? store.templates.nextPosition(),
            updatedAt: nowIso(),
          };
          store.templates.save(saved);
          return saved;
        },
        delete: (id) => store.templates.delete(id),
        reorder: (ids) => store.templates.reorder(ids),
      },
    },
  } satisfies Feature;
}
