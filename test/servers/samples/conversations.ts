import type { Attachment } from "nodemailer/lib/mailer";
import { escapeHtml } from "../../../src/common/escapeHtml";
import { pdf, png } from "./files";
import { ME, paragraphs, type SampleMail, slug } from "./sample";

const PEOPLE = {
  clara: { name: "Clara Lindqvist", address: "clara@northlight.example" },
  mateo: { name: "Mateo Fernández", address: "mateo@northlight.example" },
  ines: { name: "Inês Duarte", address: "ines.duarte@northlight.example" },
  tom: { name: "Tom Okafor", address: "tom.okafor@harbourworks.example" },
  yuki: { name: "佐藤 由紀", address: "yuki.sato@kawa-print.example" },
  ploy: { name: "พลอย ศรีสุข", address: "ploy@chaophraya.example" },
  somchai: { name: "สมชาย วงศ์ดี", address: "somchai@chaophraya.example" },
  mum: { name: "Ruth Berger", address: "ruth.berger@family.example" },
  jonas: { name: "Jonas Berger", address: "jonas@family.example" },
  drWeiss: { name: "Praxis Dr. Weiß", address: "termine@praxis-weiss.example" },
  me: ME,
};
type Person = keyof typeof PEOPLE;

interface Turn {
  by: Person;
  hoursAgo: number;
  text: string;
  attachments?: Attachment[];
}

interface Conversation {
  subject: string;
  /** The newest message is still unread. */
  fresh?: boolean;
  flagged?: boolean;
  turns: Turn[];
}

const CONVERSATIONS: Conversation[] = [
  {
    subject: "Harbour office: moving plan",
    fresh: true,
    flagged: true,
    turns: [
      {
        by: "clara",
        hoursAgo: 212,
        text: "Hi all,\n\nthe lease for the harbour office is signed. We can move from the 14th. Who takes which part?\n\nClara",
      },
      { by: "mateo", hoursAgo: 210, text: "Great news! I'll take the network and the meeting room screens." },
      {
        by: "me",
        hoursAgo: 206,
        text: "I can do furniture and the kitchen. Do we keep the old standing desks?",
      },
      {
        by: "ines",
        hoursAgo: 205,
        text: "Please keep them, two of us use them every day.\n\nI'll collect the badges.",
      },
      {
        by: "tom",
        hoursAgo: 178,
        text: "Hello everyone,\n\nattached is the floor plan with the measured sockets. The lift takes 800 kg, so the server rack has to come in two loads.\n\nBest,\nTom",
        attachments: [
          {
            filename: "floor-plan.pdf",
            content: pdf("Harbour office, 2nd floor", [
              "Sockets: 34",
              "Lift: 800 kg, 2.1 m",
              "Meeting room: 6 x 4 m",
            ]),
            contentType: "application/pdf",
          },
          {
            filename: "entrance.png",
            content: png(640, 400, [20, 60, 110], [240, 180, 120]),
            contentType: "image/png",
          },
        ],
      },
      { by: "clara", hoursAgo: 176, text: "Thank you Tom, that helps a lot." },
      {
        by: "mateo",
        hoursAgo: 152,
        text: "The provider comes on the 12th between 9 and 11. Somebody has to let them in; I am in Porto that day.",
      },
      { by: "me", hoursAgo: 150, text: "I'll be there." },
      { by: "ines", hoursAgo: 78, text: "Badges are ordered. I need a photo of each of you by Thursday." },
      {
        by: "clara",
        hoursAgo: 52,
        text: "Boxes arrive tomorrow. Please label them with your name AND the room.",
      },
      {
        by: "tom",
        hoursAgo: 27,
        text: "The painters need one more day, so the small room is free on the 15th, not the 14th.",
      },
      {
        by: "clara",
        hoursAgo: 2.2,
        text: "Fine with me. Anna, could you tell the furniture people that the small room comes last?\n\nThen we are ready, I think!",
      },
    ],
  },
  {
    subject: "見積書のご確認のお願い",
    fresh: true,
    turns: [
      {
        by: "yuki",
        hoursAgo: 76,
        text: "ベルガー様\n\nお世話になっております。川印刷の佐藤です。\n\nパンフレット2,000部の見積書をお送りいたします。ご確認のほど、よろしくお願いいたします。",
        attachments: [
          {
            filename: "見積書_2000部.pdf",
            content: pdf("Estimate 2,000 copies", [
              "Paper: 135 g matt",
              "Total: 148,000 JPY",
              "Delivery: 10 working days",
            ]),
            contentType: "application/pdf",
          },
        ],
      },
      {
        by: "me",
        hoursAgo: 71,
        text: "佐藤様\n\nありがとうございます。紙をもう少し厚くすることはできますか。",
      },
      {
        by: "yuki",
        hoursAgo: 5,
        text: "ベルガー様\n\n170gの用紙で承ります。価格は156,000円になります。\n\n今週中にご返事をいただけますと、来月の初めにお届けできます。\n\n佐藤 由紀",
      },
    ],
  },
  {
    subject: "งานเลี้ยงเปิดสำนักงานใหม่",
    fresh: true,
    turns: [
      {
        by: "ploy",
        hoursAgo: 49,
        text: "สวัสดีค่ะคุณอันนา\n\nเราอยากเชิญคุณมางานเลี้ยงเปิดสำนักงานใหม่ของเราที่ริมแม่น้ำเจ้าพระยา วันศุกร์หน้า เวลาหกโมงเย็น\n\nพลอย",
      },
      { by: "me", hoursAgo: 47, text: "ขอบคุณมากค่ะ ฉันจะไปแน่นอน มีอะไรให้ช่วยเตรียมไหมคะ" },
      {
        by: "somchai",
        hoursAgo: 8,
        text: "ยินดีมากครับ ไม่ต้องเตรียมอะไรเลย แค่มาสนุกด้วยกันครับ\n\nที่จอดรถอยู่ด้านหลังอาคาร",
      },
    ],
  },
  {
    subject: "Sunday lunch",
    turns: [
      {
        by: "mum",
        hoursAgo: 33,
        text: "Dear Anna,\n\nare you both coming on Sunday? Jonas brings the new puppy. I make the plum cake.\n\nLove, Mum",
      },
      {
        by: "jonas",
        hoursAgo: 31,
        text: "Proof attached. She eats shoes.",
        attachments: [
          {
            filename: "puppy.png",
            content: png(800, 600, [250, 214, 165], [120, 72, 40]),
            contentType: "image/png",
          },
        ],
      },
      { by: "me", hoursAgo: 30, text: "We are coming, with old shoes. Shall I bring the salad?" },
      { by: "mum", hoursAgo: 29, text: "Yes please! The one with the walnuts." },
    ],
  },
  {
    subject: "Q3 figures for the board",
    fresh: true,
    turns: [
      {
        by: "mateo",
        hoursAgo: 20,
        text: "Anna,\n\nhere are the Q3 figures. Could you check the travel costs before I send them to the board? I need them by Thursday noon.\n\nMateo",
        attachments: [
          {
            filename: "q3-figures.csv",
            content: "team,budget,spent\nDesign,42000,39120\nEngineering,118000,121400\nTravel,9000,13750\n",
            contentType: "text/csv",
          },
          {
            filename: "q3-summary.pdf",
            content: pdf("Q3 summary", ["Income: 412,000", "Costs: 371,270", "Result: 40,730"]),
            contentType: "application/pdf",
          },
        ],
      },
    ],
  },
  {
    subject: "Ihr Termin am Dienstag",
    turns: [
      {
        by: "drWeiss",
        hoursAgo: 66,
        text: "Sehr geehrte Frau Berger,\n\nhiermit bestätigen wir Ihren Termin am Dienstag um 8:40 Uhr. Bitte bringen Sie Ihre Versichertenkarte mit.\n\nMit freundlichen Grüßen\nPraxis Dr. Weiß",
      },
    ],
  },
  {
    subject: "Photos from the archive",
    turns: [
      {
        by: "ines",
        hoursAgo: 120,
        text: "I found these while packing. Remember the old logo?",
        attachments: [
          {
            filename: "poster-1.png",
            content: png(500, 700, [40, 130, 110], [230, 240, 200]),
            contentType: "image/png",
          },
          {
            filename: "poster-2.png",
            content: png(500, 700, [180, 50, 80], [250, 220, 160]),
            contentType: "image/png",
          },
        ],
      },
      { by: "me", hoursAgo: 118, text: "Oh dear. Please frame the second one for the kitchen." },
    ],
  },
  {
    subject: "Can you review my talk?",
    fresh: true,
    turns: [
      {
        by: "tom",
        hoursAgo: 11,
        text: "Hi Anna,\n\nI speak about reusing old quay walls at the port congress next month. Would you have half an hour this week to listen to a first run? I am worried it is too long.\n\nTom",
      },
    ],
  },
];

export function conversations(): SampleMail[] {
  return CONVERSATIONS.flatMap((conversation) =>
    conversation.turns.map((turn, index) => message(conversation, turn, index)),
  );
}

function message({ subject, turns, fresh, flagged }: Conversation, turn: Turn, index: number): SampleMail {
  const own = turn.by === "me";
  const others = [...new Set(turns.map(({ by }) => by))].filter((by) => by !== turn.by);
  const to = others.length > 0 ? others.map((by) => PEOPLE[by]) : [ME];
  if (!own && !to.includes(ME)) to.push(ME);
  const id = (at: number) => `<${slug(turns[0]?.by ?? "")}-${turns[0]?.hoursAgo}-${at}@northlight.example>`;
  const earlier = Array.from({ length: index }, (_, at) => id(at));
  const previous = turns[index - 1];
  const last = index === turns.length - 1;
  return {
    folder: own ? "Sent" : "INBOX",
    hoursAgo: turn.hoursAgo,
    seen: !(fresh && last),
    flagged: flagged && last,
    mail: {
      from: PEOPLE[turn.by],
      to,
      subject: index === 0 ? subject : `Re: ${subject}`,
      messageId: id(index),
      inReplyTo: earlier.at(-1),
      references: earlier.join(" "),
      text: previous ? `${turn.text}\n\n${quotedText(previous)}` : turn.text,
      html: previous ? `${paragraphs(turn.text)}\n${quotedHtml(previous)}` : paragraphs(turn.text),
      attachments: turn.attachments,
    },
  };
}

const attribution = ({ by }: Turn) => `${PEOPLE[by].name} <${PEOPLE[by].address}> wrote:`;

function quotedText(turn: Turn): string {
  return `${attribution(turn)}\n${turn.text.replace(/^/gm, "> ")}`;
}

function quotedHtml(turn: Turn): string {
  return `<div>${escapeHtml(attribution(turn))}</div><blockquote type="cite">${paragraphs(turn.text)}</blockquote>`;
}
