import { type WebAnswer, type WebCall, WebService } from "../../test/fixtures/webService";

const BUSY = 0.5;

/** The maker's service for reports and read tracking, which is often unavailable. */
export class MakersService extends WebService {
  readonly reports: string[] = [];
  readonly tokens = new Set<string>();
  /** While true, it always answers. */
  isQuiet = false;

  constructor(private readonly random: () => number) {
    super((call) => this.serve(call));
  }

  private serve({ path, body }: WebCall): WebAnswer {
    if (!this.isQuiet && this.random() < BUSY) return { status: 503 };
    if (path.startsWith("/v1/installs")) return { body: { apiKey: "key" } };
    if (path.startsWith("/v1/events")) return { body: { events: [] } };
    if (path.startsWith("/v1/tokens")) {
      for (const { token } of body.tokens) this.tokens.add(token);
    }
    if (path.startsWith("/v1/reports")) this.reports.push(body.text);
    return { body: { number: "NM-234567" } };
  }
}
