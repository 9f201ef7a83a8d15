import { WebService } from "../../test/fixtures/webService";

const BUSY = 0.5;

/** The maker's service for reports and read tracking, which often has no time. */
export class MakersService {
  readonly reports: string[] = [];
  readonly tokens = new Set<string>();
  /** From now on it always answers. */
  isQuiet = false;
  private service!: WebService;

  private constructor(private readonly random: () => number) {}

  static async start(random: () => number): Promise<MakersService> {
    const made = new MakersService(random);
    made.service = await WebService.start(({ url, text }) => made.answer(url, text));
    return made;
  }

  get url(): string {
    return this.service.url;
  }

  private answer(url: string, text: string) {
    if (!this.isQuiet && this.random() < BUSY) return { status: 503 };
    if (url.startsWith("/v1/installs")) return { body: { apiKey: "key" } };
    if (url.startsWith("/v1/events")) return { body: { events: [] } };
    if (url.startsWith("/v1/tokens")) {
      const { tokens } = JSON.parse(text) as { tokens: { token: string }[] };
      for (const { token } of tokens) this.tokens.add(token);
    }
    if (url.startsWith("/v1/reports")) this.reports.push((JSON.parse(text) as { text: string }).text);
    return { body: { number: "NM-234567" } };
  }

  close(): void {
    this.service.close();
  }
}
