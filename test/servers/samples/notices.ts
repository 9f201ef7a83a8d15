import { escapeHtml } from "../../../src/common/escapeHtml";
import { domainOf } from "./bulkMail";
import { pdf } from "./files";
import { ME, paragraphs, type SampleMail } from "./sample";

const ORDERS: [shop: string, address: string, number: string, items: [name: string, price: number][]][] = [
  [
    "Papier & Co",
    "orders@papier-co.example",
    "PC-20418",
    [
      ["Notebook A5, dotted", 12.5],
      ["Ink, sea green", 9.9],
    ],
  ],
  [
    "Kettle House",
    "receipts@kettlehouse.example",
    "88213",
    [
      ["Enamel kettle 1.5 l", 54],
      ["Green tea 200 g", 11.2],
    ],
  ],
  ["City Bikes", "billing@citybikes.example", "R-5521", [["Monthly pass", 19]]],
  [
    "Rail Europa",
    "booking@raileuropa.example",
    "XK4T9P",
    [
      ["Hamburg to Copenhagen, seat 42", 38.9],
      ["Bicycle", 9],
    ],
  ],
  [
    "Lumen Power",
    "invoice@lumenpower.example",
    "2291-08",
    [
      ["Electricity, 212 kWh", 67.84],
      ["Basic charge", 11],
    ],
  ],
  ["Greenline Phone", "billing@greenline.example", "M-771203", [["Plan M", 14.99]]],
  [
    "Wharf Books",
    "orders@wharfbooks.example",
    "WB1093",
    [
      ["The Salt Road", 22],
      ["Atlas of small islands", 34],
    ],
  ],
  ["Kettle House", "receipts@kettlehouse.example", "87102", [["Tea strainer", 8.5]]],
];

/** This month's receipts and those of the five months before. */
export function receipts(): SampleMail[] {
  return [0, 1, 2, 3, 4, 5].flatMap(receiptsOfMonth);
}

function receiptsOfMonth(monthsAgo: number): SampleMail[] {
  return ORDERS.map(([shop, address, order, items], index) => {
    const number = monthsAgo === 0 ? order : `${order}-${monthsAgo}`;
    const total = items.reduce((sum, [, price]) => sum + price, 0).toFixed(2);
    const rows = items.map(([name, price]) => `${name}: ${price.toFixed(2)} €`);
    const cells = items.map(
      ([name, price]) =>
        `<tr><td style="padding:6px 0">${escapeHtml(name)}</td><td align="right">${price.toFixed(2)} €</td></tr>`,
    );
    return {
      folder: "INBOX",
      hoursAgo: 15 + index * 43 + monthsAgo * 730,
      seen: index + monthsAgo > 0,
      mail: {
        from: { name: shop, address },
        to: ME,
        subject: `Your receipt for order ${number}`,
        text: `Thank you for your order ${number}.\n\n${rows.join("\n")}\nTotal: ${total} €`,
        html: `<div style="font-family:sans-serif;max-width:520px;margin:auto"><h2>${escapeHtml(shop)}</h2>
<p>Thank you for your order <b>${number}</b>.</p>
<table width="100%" style="border-top:1px solid #ddd">${cells.join("")}
<tr><td style="border-top:1px solid #ddd"><b>Total</b></td><td align="right" style="border-top:1px solid #ddd"><b>${total} €</b></td></tr></table></div>`,
        attachments: [
          {
            filename: `receipt-${number}.pdf`,
            content: pdf(
              `Receipt ${number}`,
              [...rows, `Total: ${total} EUR`].map((row) => row.replace("€", "EUR")),
            ),
            contentType: "application/pdf",
          },
        ],
        headers: { "Auto-Submitted": "auto-generated" },
      },
    };
  });
}

const PLAIN: [name: string, address: string, subject: string, text: string, hoursAgo: number][] = [
  [
    "Harbour Bank",
    "security@harbourbank.example",
    "Your verification code",
    "Your verification code is 482913.\n\nIt is valid for 10 minutes. Never tell it to anybody, not even to us.",
    0.4,
  ],
  [
    "Cloudberry",
    "no-reply@cloudberry.example",
    "Sign-in code: 70 41 55",
    "Somebody signs in to your account.\n\nYour one-time code: 704155",
    26,
  ],
  ["ไปรษณีย์ด่วน", "noreply@fastpost.example", "รหัสยืนยันของคุณ", "รหัสยืนยันของคุณคือ 339201 ใช้ได้ภายใน 5 นาที", 51],
  [
    "Parcel Post",
    "tracking@parcelpost.example",
    "Out for delivery: your parcel arrives today",
    "Your parcel 3S-8821-04 arrives today between 14:10 and 15:10.\n\nNobody at home? We leave it with a neighbour.",
    3.1,
  ],
  [
    "Parcel Post",
    "tracking@parcelpost.example",
    "Delivered: parcel 3S-8790-11",
    "Your parcel was handed to: BERGER.",
    98,
  ],
  [
    "Cloudberry",
    "alerts@cloudberry.example",
    "Security alert: new sign-in from Hamburg",
    "We noticed a sign-in from a new device in Hamburg, Germany.\n\nWas it you? Then there is nothing to do.",
    25.8,
  ],
  [
    "GitHub",
    "notifications@github.com",
    "[northlight/website] Build failed: main (7c1f0aa)",
    "The run “check” failed after 2 minutes.\n\n1 of 214 tests failed: dates in Thai.",
    7.5,
  ],
  [
    "GitHub",
    "notifications@github.com",
    "[northlight/website] Fix the dates in Thai (#318)",
    "mateo-f opened a pull request.\n\nThe Buddhist year was added twice.",
    6.6,
  ],
  [
    "Hotel Nyhavn",
    "reservations@hotelnyhavn.example",
    "Your reservation is confirmed",
    "Dear Anna Berger,\n\nwe look forward to your stay: two nights, one room with a view of the canal.\n\nCheck-in from 15:00.",
    70,
  ],
  [
    "City Library",
    "loans@citylibrary.example",
    "Reminder: 2 books are due on Friday",
    "The Salt Road\nHow bridges stand\n\nYou can renew them once.",
    36,
  ],
];

export function serviceNotices(): SampleMail[] {
  return PLAIN.map(([name, address, subject, text, hoursAgo]) => ({
    folder: "INBOX",
    hoursAgo,
    seen: hoursAgo > 24,
    mail: {
      from: { name, address },
      to: ME,
      subject,
      text,
      html: paragraphs(text),
      headers: { "Auto-Submitted": "auto-generated" },
    },
  }));
}

/** Look-alikes: none of the senders is who it says it is. */
const PHISHING: [
  name: string,
  address: string,
  subject: string,
  shown: string,
  target: string,
  failed: boolean,
][] = [
  [
    "Harbour Bank",
    "service@harb0urbank-secure.example",
    "Urgent: your account will be closed today",
    "https://www.harbourbank.example/login",
    "http://203.0.113.9/harbourbank/login",
    true,
  ],
  [
    "Microsoft Support",
    "team@rnicrosoft-account.example",
    "Your password expires in 2 hours",
    "https://account.microsoft.com",
    "https://rnicrosoft-account.example/keep",
    true,
  ],
  [
    "Clara Lindqvist",
    "clara.lindqvist.northlight@freebox.example",
    "Quick favour, are you at your desk?",
    "gift cards",
    "https://bit.ly/3xample",
    false,
  ],
  [
    "DHL Express",
    "parcel@dhl-customs-fee.example",
    "Your parcel is held: pay 1.99 € now",
    "https://www.dhl.com/pay",
    "https://dhl-customs-fee.example/card",
    true,
  ],
];

export function phishing(): SampleMail[] {
  return PHISHING.map(([name, address, subject, shown, target, failed], index) => {
    const result = failed ? "fail" : "none";
    return {
      folder: "INBOX",
      hoursAgo: 9 + index * 37,
      seen: index > 1,
      mail: {
        from: { name, address },
        replyTo: index === 0 ? "collect@other-place.example" : undefined,
        to: ME,
        subject,
        text: `Dear customer,\n\nact now or lose access: ${target}`,
        html: `<p>Dear customer,</p><p>act now or lose access: <a href="${target}">${shown}</a></p><p>${escapeHtml(name)} team</p>`,
        headers: {
          "Authentication-Results": `mx.example.test; spf=${result} smtp.mailfrom=${domainOf(address)}; dkim=${result}; dmarc=${result}`,
        },
      },
    };
  });
}

interface Meeting {
  title: string;
  inDays: number;
  hour: number;
  hours: number;
  place: string;
  hoursAgo: number;
  method: "REQUEST" | "CANCEL";
}

const MEETINGS: Meeting[] = [
  {
    title: "Harbour office: walk-through",
    inDays: 2,
    hour: 10,
    hours: 1,
    place: "Quay 7, 2nd floor",
    hoursAgo: 1.3,
    method: "REQUEST",
  },
  {
    title: "Board meeting Q3",
    inDays: 5,
    hour: 13,
    hours: 2,
    place: "Large meeting room",
    hoursAgo: 18,
    method: "REQUEST",
  },
  {
    title: "Lunch with the print shop",
    inDays: 8,
    hour: 12,
    hours: 1,
    place: "Café Mole",
    hoursAgo: 44,
    method: "REQUEST",
  },
  {
    title: "Weekly design round",
    inDays: 1,
    hour: 9,
    hours: 1,
    place: "Online",
    hoursAgo: 22,
    method: "CANCEL",
  },
];

export function invitations(now: Date): SampleMail[] {
  return MEETINGS.map((meeting, index) => {
    const start = new Date(now);
    start.setUTCDate(start.getUTCDate() + meeting.inDays);
    start.setUTCHours(meeting.hour, 0, 0, 0);
    const end = new Date(start.getTime() + meeting.hours * 3_600_000);
    const stamp = (date: Date) => date.toISOString().replace(/[-:]|\.\d+/g, "");
    const cancelled = meeting.method === "CANCEL";
    const content = [
      "BEGIN:VCALENDAR",
      "VERSION:2.0",
      "PRODID:-//Northlight//Calendar//EN",
      `METHOD:${meeting.method}`,
      "BEGIN:VEVENT",
      `UID:meeting-${index}@northlight.example`,
      `SEQUENCE:${cancelled ? 1 : 0}`,
      `DTSTAMP:${stamp(new Date(now.getTime() - meeting.hoursAgo * 3_600_000))}`,
      `DTSTART:${stamp(start)}`,
      `DTEND:${stamp(end)}`,
      `SUMMARY:${meeting.title}`,
      `LOCATION:${meeting.place.replace(/,/g, "\\,")}`,
      "ORGANIZER;CN=Clara Lindqvist:mailto:clara@northlight.example",
      `ATTENDEE;CN=${ME.name};PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:${ME.address}`,
      `STATUS:${cancelled ? "CANCELLED" : "CONFIRMED"}`,
      "END:VEVENT",
      "END:VCALENDAR",
      "",
    ].join("\r\n");
    return {
      folder: "INBOX",
      hoursAgo: meeting.hoursAgo,
      seen: index > 1,
      mail: {
        from: { name: "Clara Lindqvist", address: "clara@northlight.example" },
        to: ME,
        subject: `${cancelled ? "Cancelled" : "Invitation"}: ${meeting.title}`,
        text: `${meeting.title}\n${meeting.place}`,
        icalEvent: { method: meeting.method, filename: "invite.ics", content },
      },
    };
  });
}
