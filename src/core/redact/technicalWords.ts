import { constants } from "node:os";

/** The words in which servers, libraries and this program describe failures. */
const WORDS = new Set(
  `a aborted accept accepted access account address after again allowed already an and answer answered are argument
  array as at attachment auth authenticated authentication available bad be been before big blocked body browser build
  built busy but by call can can't cannot certificate change changed closed command connect connection copy could
  couldn't create credentials damaged data database decrypt defined delete denied did didn't disabled disk do does
  doesn't domain download downloaded draft ended error exceeded exceeds exist exists expected expired failed failure
  feed fetch file flags folder for forever found from full function getaddrinfo gone greeting handshake has have hold
  host http imap in instead internal invalid is isn't it iterable its json kept key large later length limit list
  locked logged login long longer lost mail mailbox many match maximum memory message messages missing more move must
  name network no not null number object of offline on only open or out over parse password permission permitted
  policy properties property protocol quota range rate read reading received recipient recipients refused rejected
  relay renumbered request required reset response retried running saving search secure select self send sender sent
  server service session set settings sign signature signed size smtp socket space spam ssl stack storage store stream
  string such supported temporarily temporary than that the this time timed timeout tls to token too try type uid
  unable unavailable undefined unexpected unexpectedly unknown unreachable unsupported update user valid value verify
  version waiting was were while will window with write wrong your`.split(/\s+/),
);

const SYSTEM_CODES = new Set([...Object.keys(constants.errno), "ENOTFOUND", "EAI_AGAIN"]);
/** As in "550" and "5.7.1". */
const STATUS = /^[45](?:\d\d|\.\d\.\d{1,3})$/;
const TEXT_LENGTH_MAX = 500;

/**
 * Keeps the known technical words of a failure's text and puts "…" for all others. Unlike the redactor, it needn't
 * recognise a private name to leave it out.
 */
export function technicalWords(text: string): string {
  const words = text
    .slice(0, TEXT_LENGTH_MAX)
    .split(/\s+/)
    .filter(Boolean)
    .map((token) => {
      const word = token.replace(/^[("'[]+|[)"'\].,:;!]+$/g, "");
      return WORDS.has(word.toLowerCase()) || SYSTEM_CODES.has(word) || STATUS.test(word) ? word : "…";
    });
  return words.filter((word, at) => word !== "…" || words[at - 1] !== "…").join(" ");
}
