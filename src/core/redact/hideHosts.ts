import { isSameOrSubdomain } from "../../common/addresses";
import { HOSTS, LEGACY_HOSTS } from "../../common/hosts";

/** `HOSTS.mail` is the product's web site. The maker's services are on its subdomains. */
const OWN_DOMAINS = [HOSTS.mail, ...LEGACY_HOSTS.mail].map((url) => new URL(url).hostname);

const TLDS =
  `com net org io co th uk de fr jp au ca us eu info biz me app dev edu gov mil in cn ru br nl se no es it ch pl be at
  dk fi ie nz sg my id ph vn kr tw hk mx ar cl za tr il ae sa pk bd lk np ua cz sk hu ro gr pt local lan internal corp home test
  example invalid localhost cloud online site xyz email mail tech store shop club pro ai asia tv cc ws ly gg to so works services
  systems network digital agency company global world space live life today`
    .split(/\s+/)
    .join("|");

/** The maker's own hosts say nothing about the user and stay readable. */
function isOwnHost(host: string): boolean {
  const name = host.toLowerCase();
  return OWN_DOMAINS.some((domain) => isSameOrSubdomain(name, domain));
}

const HOST = new RegExp(
  String.raw`(?<![\w.@-])(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+(?:${TLDS})(?![\w-])(?:\.(?!\w))?`,
  "gi",
);

export function hideHosts(text: string): string {
  return text.replace(HOST, (host) => (isOwnHost(host.replace(/\.$/, "")) ? host : "<host>"));
}

/** A private value in the URL may already be a placeholder; the rest of the URL must still be hidden. */
const urlPart = (end: string) => String.raw`(?:<(?:removed|email|path)>|[^\s"'<>${end}])*`;
const URL_PATTERN = new RegExp(
  String.raw`([a-z][a-z0-9+.-]{1,15}):\/\/(${urlPart("/?#")})(${urlPart("?#")})(\?${urlPart("#")})?(#${urlPart("")})?`,
  "gi",
);

/** Keeps the shape of an address: scheme, port and which parts it had. */
export function hideUrls(text: string): string {
  return text.replace(URL_PATTERN, (_, scheme: string, authority: string, path: string, query, fragment) => {
    const hostAndPort = authority.slice(authority.lastIndexOf("@") + 1);
    const port = /:(\d+)$/.exec(hostAndPort)?.[1];
    const host = hostAndPort.replace(/:\d*$/, "").replace(/^\[|\]$/g, "");
    const isOwn = isOwnHost(host);
    const shownHost = isOwn || host === "" ? host : "<host>";
    const shownPath = isOwn ? path.replace(/[^/]{40,}/g, "<removed>") : path && "/…";
    return `${scheme.toLowerCase()}://${shownHost}${port ? `:${port}` : ""}${shownPath}${query ? "?…" : ""}${
      fragment ? "#…" : ""
    }`;
  });
}
