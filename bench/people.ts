import { monitorEventLoopDelay } from "node:perf_hooks";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { TestEngine } from "../test/fixtures/engine";
import { anAccount } from "../test/fixtures/records";
import { aCard, Radicale } from "../test/servers/radicale";

/** Measures how long an address book takes to download and to sync one change, and whether the window waits. */
export async function run({ cards = 10_000 }: { cards?: number } = {}) {
  const all = Array.from({ length: cards }, (_, n): [string, string] => [`c${n}`, cardOf(n, `Person ${n}`)]);
  const radicale = await Radicale.start(Object.fromEntries(all));
  const program = new TestEngine({ checkpointThread: CHECKPOINT_THREAD });
  try {
    const { email, password } = radicale.user;
    program.store.upsertAccount(anAccount("me", { email }));
    program.secrets.set("account:me", password);
    program.engine.contacts.setServerUrl("me", radicale.url);
    const sync = async () => {
      const [status] = await program.engine.contacts.syncNow("me");
      if (status?.state !== "ok" || status.count !== cards) throw new Error(JSON.stringify(status));
    };
    // The server reads its files on the first request, so keep that out of the measurement.
    await radicale.ask("REPORT", radicale.bookUrl, changesSince(""));
    const { seconds: plainFirst } = await timed(() => fetchAll(radicale));
    const first = await timed(sync);

    const changes: Timed[] = [];
    const plain: Timed[] = [];
    for (let n = 0; n < 5; n++) {
      const token = await tokenOf(radicale);
      await radicale.put(`c${n}`, cardOf(n, `Changed ${n}`));
      plain.push(await timed(() => radicale.ask("REPORT", radicale.bookUrl, changesSince(token))));
      changes.push(await timed(sync));
    }
    return {
      figures: {
        [`first sync of ${cards} cards, s`]: first.seconds,
        "longest stall in it, ms": first.stall,
        "sync with one change, s": median(changes),
        "longest stall in these, ms": Math.max(...changes.map(({ stall }) => stall)),
      },
      beside: {
        "plain download of all cards, s": plainFirst,
        "plain REPORT of one change, s": median(plain),
      },
    };
  } finally {
    await program.close();
    await radicale.stop();
  }
}

const cardOf = (n: number, name: string) => aCard(`c${n}`, name, `person${n}@x${n % 500}.example`);

const changesSince = (token: string) =>
  `<d:sync-collection xmlns:d="DAV:"><d:sync-token>${token}</d:sync-token><d:sync-level>1</d:sync-level>` +
  "<d:prop><d:getetag/></d:prop></d:sync-collection>";

const fetchAll = (radicale: Radicale) =>
  radicale.ask(
    "REPORT",
    radicale.bookUrl,
    '<c:addressbook-query xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:carddav">' +
      "<d:prop><d:getetag/><c:address-data/></d:prop></c:addressbook-query>",
  );

async function tokenOf(radicale: Radicale): Promise<string> {
  const body = '<d:propfind xmlns:d="DAV:"><d:prop><d:sync-token/></d:prop></d:propfind>';
  const answer = await radicale.ask("PROPFIND", radicale.bookUrl, body);
  return /<sync-token>([^<]+)/.exec(answer)![1]!;
}

interface Timed {
  seconds: number;
  stall: number;
}

async function timed(work: () => Promise<unknown>): Promise<Timed> {
  const stalls = monitorEventLoopDelay({ resolution: 1 });
  stalls.enable();
  const began = performance.now();
  await work();
  const seconds = round((performance.now() - began) / 1000);
  stalls.disable();
  return { seconds, stall: round(stalls.max / 1e6) };
}

const median = (runs: Timed[]) => runs.map(({ seconds }) => seconds).sort((a, b) => a - b)[runs.length >> 1]!;
const round = (value: number) => Math.round(value * 100) / 100;
