import { expect, it } from "vitest";
import { parseAutocrypt } from "./autocrypt";
import { lookupKey, wkdUrls } from "./keyLookup";
import { generateKeyPair, keyInfo } from "./pgpKeys";

const { info, publicArmored } = await generateKeyPair({
  name: "Joe",
  email: "joe.doe@example.org",
  passphrase: null,
});

/** Answers by URL prefix; anything else is not found. */
function server(answers: Record<string, string>): { fetch: typeof fetch; asked: string[] } {
  const asked: string[] = [];
  const answer = async (url: string) => {
    asked.push(url);
    const found = Object.entries(answers).find(([start]) => url.startsWith(start));
    return found ? new Response(found[1]) : new Response("", { status: 404 });
  };
  return { fetch: answer as typeof fetch, asked };
}

it("asks a domain's directory by the hash of the name", () => {
  expect(wkdUrls("Joe.Doe@Example.ORG")).toEqual([
    "https://openpgpkey.example.org/.well-known/openpgpkey/example.org/hu/iy9q119eutrkn8s1mk4r39qejnbu3n5q?l=joe.doe",
    "https://example.org/.well-known/openpgpkey/hu/iy9q119eutrkn8s1mk4r39qejnbu3n5q?l=joe.doe",
  ]);
});

it("finds a key at the direct address and on the key server once", async () => {
  const { fetch } = server({ "https://example.org/": publicArmored, "https://keys.": publicArmored });
  const found = await lookupKey("Joe.Doe@example.org", keyInfo, fetch);
  expect(found.map(({ source, info: { fingerprint } }) => [source, fingerprint])).toEqual([
    ["wkd", info.fingerprint],
  ]);
});

it("ignores other people's keys in a directory", async () => {
  const { fetch, asked } = server({ "https://openpgpkey.example.org/": publicArmored });
  expect(await lookupKey("ann@example.org", keyInfo, fetch)).toEqual([]);
  expect(asked).toHaveLength(2);
});

it.each([
  {
    header: "ADDR=Joe@Example.org; _x=1; prefer-encrypt=mutual; keydata= aGVs\r\n bG8=",
    read: "joe@example.org",
  },
  { header: "addr=joe@example.org; other=1; keydata=aGVsbG8=", read: undefined },
  { header: "addr=joe@example.org", read: undefined },
])("reads $header", ({ header, read }) => {
  const parsed = parseAutocrypt(header);
  expect(parsed?.addr).toBe(read);
  if (parsed) expect(Buffer.from(parsed.keyData).toString()).toBe("hello");
});
