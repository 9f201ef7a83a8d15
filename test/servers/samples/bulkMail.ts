import { escapeHtml } from "../../../src/common/escapeHtml";
import { png } from "./files";
import { ME, type SampleMail, slug } from "./sample";

interface Brand {
  name: string;
  address: string;
  colour: string;
  picture: [[number, number, number], [number, number, number]];
  issues: [subject: string, headline: string, text: string][];
}

const BRANDS: Brand[] = [
  {
    name: "Fjord & Field",
    address: "news@fjordandfield.example",
    colour: "#24524a",
    picture: [
      [30, 90, 80],
      [220, 230, 190],
    ],
    issues: [
      [
        "New arrivals: wool for the first frost",
        "The winter collection is here",
        "Undyed wool from three farms, knitted in the valley where the sheep live.",
      ],
      [
        "20% off all rain jackets until Sunday",
        "Dry days ahead",
        "Our waxed cotton keeps the rain out for ten years, and we mend it afterwards.",
      ],
      [
        "Last chance: free shipping ends tonight",
        "One more night",
        "Every order leaves our store without shipping costs until midnight.",
      ],
      [
        "Members' sale: your early access",
        "You are in first",
        "For two days the sale belongs to members only.",
      ],
      [
        "How to wash a sweater (hint: don't)",
        "Air does it",
        "Hang it outside on a cold night and it is as good as new.",
      ],
    ],
  },
  {
    name: "The Slow Kitchen",
    address: "newsletter@slowkitchen.example",
    colour: "#a3472c",
    picture: [
      [190, 80, 40],
      [250, 220, 170],
    ],
    issues: [
      [
        "Newsletter: three soups for dark evenings",
        "Soup weather",
        "Parsnip with pear, red lentils with lime, and the onion soup that takes all day.",
      ],
      [
        "The bread that needs no kneading",
        "Time does the work",
        "Flour, water, salt and eighteen hours of patience.",
      ],
      [
        "A guide to the knives you really need",
        "Two are enough",
        "One large, one small, both sharp: we tried forty of them.",
      ],
      [
        "Quince season is short",
        "Quick, a quince",
        "Where to find them, how to cook them, and why the smell fills the house.",
      ],
    ],
  },
  {
    name: "Orbit Weekly",
    address: "digest@orbitweekly.example",
    colour: "#2b3a80",
    picture: [
      [20, 20, 60],
      [120, 110, 220],
    ],
    issues: [
      [
        "Orbit Weekly #212: the quiet comet",
        "A comet without a tail",
        "It passed closer than the Moon and nobody saw it coming.",
      ],
      [
        "Orbit Weekly #211: rain on Titan",
        "Methane showers",
        "New pictures show rivers that were dry ten years ago.",
      ],
      [
        "Orbit Weekly #210: who owns an orbit?",
        "Crowded sky",
        "Eleven thousand satellites share what used to be empty.",
      ],
      [
        "Orbit Weekly #209: listening to the Sun",
        "It rings like a bell",
        "What the sound of the Sun tells about its core.",
      ],
    ],
  },
  {
    name: "Rail Europa",
    address: "offers@raileuropa.example",
    colour: "#8a1538",
    picture: [
      [120, 20, 50],
      [240, 170, 120],
    ],
    issues: [
      [
        "Night trains from 29 €: special offer",
        "Fall asleep in Vienna",
        "Wake up in Venice. Beds from 29 € until the end of the month.",
      ],
      ["Exclusive deal for cyclists", "Bring your bicycle", "This month it travels free on all day trains."],
      [
        "Save up to 40% on winter trips",
        "Mountains by rail",
        "The most beautiful lines under snow, with a window seat for you.",
      ],
    ],
  },
];

export function newsletters(): SampleMail[] {
  return BRANDS.flatMap((brand, brandIndex) =>
    brand.issues.map(([subject, headline, text], issue) => ({
      folder: "INBOX" as const,
      hoursAgo: 6 + issue * 71 + brandIndex * 13,
      seen: issue > 0,
      mail: {
        from: { name: brand.name, address: brand.address },
        to: ME,
        subject,
        text: `${headline}\n\n${text}\n\nUnsubscribe: https://${domainOf(brand.address)}/unsubscribe`,
        html: newsletterHtml(brand, headline, text),
        attachments: [
          {
            filename: "header.png",
            cid: "header@newsletter",
            content: png(600, 220, ...brand.picture),
            contentType: "image/png",
            contentDisposition: "inline" as const,
          },
        ],
        headers: {
          "List-Unsubscribe": `<https://${domainOf(brand.address)}/unsubscribe?u=8271>`,
          "List-Unsubscribe-Post": "List-Unsubscribe=One-Click",
          Precedence: "bulk",
          "X-Campaign": slug(subject),
        },
      },
    })),
  );
}

function newsletterHtml(brand: Brand, headline: string, text: string): string {
  const link = `https://${domainOf(brand.address)}/read`;
  const card = (title: string) => `
    <td width="50%" style="padding:12px;vertical-align:top">
      <h3 style="margin:0 0 6px;font-size:16px">${title}</h3>
      <p style="margin:0;color:#555;font-size:14px">${escapeHtml(text)}</p>
    </td>`;
  return `<!doctype html><html><body style="margin:0;background:#f3f1ec">
<table role="presentation" width="100%" cellpadding="0" cellspacing="0"><tr><td align="center">
<table role="presentation" width="600" cellpadding="0" cellspacing="0" style="background:#fff;font-family:Georgia,serif;color:#222">
  <tr><td style="padding:20px 24px;background:${brand.colour};color:#fff;font-size:22px">${escapeHtml(brand.name)}</td></tr>
  <tr><td><img src="cid:header@newsletter" width="600" height="220" alt="" style="display:block"></td></tr>
  <tr><td style="padding:24px">
    <h1 style="margin:0 0 12px;font-size:28px">${escapeHtml(headline)}</h1>
    <p style="font-size:16px;line-height:1.5">${escapeHtml(text)}</p>
    <a href="${link}" style="display:inline-block;padding:12px 20px;background:${brand.colour};color:#fff;text-decoration:none">Read more</a>
  </td></tr>
  <tr><td><table role="presentation" width="100%"><tr>${card("This week")}${card("Readers ask")}</tr></table></td></tr>
  <tr><td style="padding:20px 24px;color:#888;font-size:12px">
    You get this mail because you subscribed. <a href="https://${domainOf(brand.address)}/unsubscribe">Unsubscribe</a>
    <img src="https://${domainOf(brand.address)}/open.gif?u=8271" width="1" height="1" alt="">
  </td></tr>
</table></td></tr></table></body></html>`;
}

const SOCIAL: [site: string, address: string, subject: string, text: string][] = [
  [
    "LinkedIn",
    "notifications@linkedin.com",
    "Tom Okafor commented on your post",
    "“Same here, the old cranes should stay.”",
  ],
  [
    "LinkedIn",
    "invitations@linkedin.com",
    "Mei Tanaka wants to connect",
    "Mei Tanaka, port planner, would like to add you to her network.",
  ],
  [
    "LinkedIn",
    "messages-noreply@linkedin.com",
    "You appeared in 9 searches this week",
    "See who looked for people with your skills.",
  ],
  [
    "Facebook",
    "notification@facebookmail.com",
    "Jonas Berger tagged you in a photo",
    "“Sunday, before the shoes were eaten”",
  ],
  [
    "Facebook",
    "groupupdates@facebookmail.com",
    "12 new posts in Sailing Friends",
    "Ruth asked: who has a spare anchor for the weekend?",
  ],
  [
    "Instagram",
    "no-reply@mail.instagram.com",
    "northlight.studio started following you",
    "Follow back to see their photos.",
  ],
  [
    "Pinterest",
    "recommendations@discover.pinterest.com",
    "14 ideas for your board Small kitchens",
    "Open shelves, folding tables and one very long sink.",
  ],
  [
    "Reddit",
    "noreply@redditmail.com",
    "“What is the oldest tool you still use?”",
    "Trending in r/woodworking: 2,310 answers.",
  ],
];

export function socialNotices(): SampleMail[] {
  return SOCIAL.map(([site, address, subject, text], index) => ({
    folder: "INBOX",
    hoursAgo: 4 + index * 19,
    seen: index > 2,
    mail: {
      from: { name: site, address },
      to: ME,
      subject,
      text,
      html: `<div style="font-family:sans-serif;max-width:480px"><h2>${escapeHtml(subject)}</h2><p>${escapeHtml(text)}</p></div>`,
      headers: { "List-Unsubscribe": `<https://${domainOf(address)}/unsubscribe>`, Precedence: "bulk" },
    },
  }));
}

const LISTS: [list: string, subject: string, posts: [name: string, text: string][]][] = [
  [
    "harbour-history",
    "Old crane plans found",
    [
      [
        "Pieter de Wit",
        "The city archive has the 1911 drawings of the steam cranes. They scan them on request.",
      ],
      ["Maren Holt", "Wonderful! Does anybody know whether crane 4 was ever built?"],
      ["Pieter de Wit", "It was, and it fell over in 1923. There is a photo in volume 7."],
      ["Aoife Byrne", "My grandfather worked on it. I have his wage book."],
    ],
  ],
  [
    "boat-builders",
    "Which glue for larch planks?",
    [
      ["Lars Nygård", "My planks open up every spring. What do you use below the waterline?"],
      ["Chiara Conti", "Resorcinol, and patience. Nothing else held for me."],
      ["Sam Whitlock", "Larch moves too much for a stiff glue. Caulk it the old way."],
    ],
  ],
  [
    "typography",
    "[typography] A typeface for Thai and Latin together",
    [
      [
        "Nok Charoen",
        "Which families have matching weights for both scripts? The Thai always looks lighter.",
      ],
      ["Emil Krause", "Set the Thai one step heavier and a little larger; then the grey is even."],
    ],
  ],
];

export function forumPosts(): SampleMail[] {
  return LISTS.flatMap(([list, subject, posts], listIndex) =>
    posts.map(([name, text], post) => {
      const id = (at: number) => `<${list}.${at}@lists.example>`;
      return {
        folder: "INBOX" as const,
        hoursAgo: 60 + listIndex * 30 - post * 7,
        seen: post < posts.length - 1,
        mail: {
          from: { name, address: `${slug(name.normalize("NFD"))}@members.example` },
          to: { name: list, address: `${list}@lists.example` },
          subject: post === 0 ? subject : `Re: ${subject}`,
          messageId: id(post),
          inReplyTo: post > 0 ? id(post - 1) : undefined,
          references: Array.from({ length: post }, (_, at) => id(at)).join(" "),
          text: `${text}\n\n-- \n${list} mailing list\n`,
          headers: {
            "List-Id": `<${list}.lists.example>`,
            "List-Post": `<mailto:${list}@lists.example>`,
            "X-Mailman-Version": "2.1.39",
            Precedence: "list",
          },
        },
      };
    }),
  );
}

export function domainOf(address: string): string {
  return address.slice(address.indexOf("@") + 1);
}
