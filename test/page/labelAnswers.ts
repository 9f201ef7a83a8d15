import type { Answers, FakeCore } from "./fakeCore";
import type { HeldMail } from "./heldMail";

export function labelAnswers(core: FakeCore, mail: HeldMail) {
  const { box } = core;
  return {
    labels: {
      list: () => box.labels,
      create: (name: string, color = "#3F86C4") => {
        if (!name.trim()) throw new Error("label-name-empty");
        if (box.labels.some((label) => label.name.toLowerCase() === name.toLowerCase())) {
          throw new Error("label-exists");
        }
        const createdAt = new Date().toISOString();
        const label = { id: `l${core.nextId()}new`, name, color, position: box.labels.length, createdAt };
        box.labels.push(label);
        core.emit("labels:changed", {});
        return label;
      },
      update: (id: string, patch: object) => {
        const label = box.labels.find((candidate) => candidate.id === id)!;
        Object.assign(label, patch);
        core.emit("labels:changed", {});
        return label;
      },
      delete: (id: string) => {
        box.labels = box.labels.filter((label) => label.id !== id);
        core.emit("labels:changed", {});
      },
      apply: (ids: string[], add: string[], remove: string[]) => {
        mail.change(ids, (row) => {
          row.labels = [...new Set([...row.labels, ...add])].filter((id) => !remove.includes(id));
        });
        core.emit("labels:changed", {});
      },
    },
  } satisfies Answers;
}
