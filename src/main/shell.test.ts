import { expect, it } from "vitest";
import { TestEngine } from "../../test/fixtures/engine";

it("hands only web and mail addresses to the system", async () => {
  const program = new TestEngine();
  const allowed = ["https://example.org/", "HTTP://example.org/", "mailto:anna@example.org"];
  const refused = [
    "file:///etc/passwd",
    "smb://host/share",
    "javascript:1",
    "/bin/sh",
    "x-app:https://a.test",
  ];
  for (const url of [...refused, ...allowed]) program.engine.shell.openExternal(url);
  expect(program.desktop.opened).toEqual(allowed);
  await program.close();
});
