import type { InboxCategory } from "../../src/common/records/categories";
import type { RiskAssessment } from "../../src/common/records/risk";

/** Realistic sample mails: in three languages, with files, labels and risks. */
export interface Sample {
  from: [name: string, email: string];
  subject: string;
  text: string;
  category?: InboxCategory;
  html?: string;
  labels?: string[];
  files?: [name: string, type: string, size: number][];
  risk?: RiskAssessment;
  replies?: number;
}

const newsletter = (title: string, color: string) => `
<html><head><style>.b{font-family:Georgia,serif} .cta{background:${color};color:#fff;padding:12px 24px;border-radius:6px;text-decoration:none;display:inline-block}</style></head>
<body style="margin:0;background:#f2f0ec"><table width="100%" cellpadding="0" cellspacing="0"><tr><td align="center">
<table width="600" style="background:#ffffff;margin:24px" cellpadding="28"><tr><td class="b">
<img src="https://images.example.com/header.png" width="544" height="120" alt="">
<h1 style="color:#222">${title}</h1><p style="color:#444;line-height:1.6">Good morning! Three things worth knowing before your first coffee, and one that can wait.</p>
<p style="color:#444;line-height:1.6">The new reading room opens on Saturday. Members get in an hour early, and there will be cake.</p>
<a class="cta" href="https://news.example.com/read">Read the full story</a>
<p style="color:#999;font-size:12px">You get this because you asked for it. <a href="https://news.example.com/unsubscribe">Unsubscribe</a></p>
</td></tr></table></td></tr></table></body></html>`;

export const SAMPLES: Sample[] = [
  {
    from: ["Suda Charoen", "suda@riverside.example"],
    subject: "Floor plans for Thursday",
    text: "Hi Napat,\n\nI've put the revised floor plans in the folder. The kitchen wall moves 40 cm, which gives us room for the long table after all.\n\nCould you look at page 3 before Thursday? I'd like to send it to the builders by noon.\n\nThanks,\nSuda",
    files: [
      ["floor-plans-v4.pdf", "application/pdf", 2_483_200],
      ["kitchen.png", "image/png", 184_320],
    ],
    labels: ["l1"],
    replies: 2,
  },
  {
    from: ["สมชาย วัฒนกุล", "somchai@thaifoods.example"],
    subject: "ยืนยันการประชุมวันพฤหัสบดีที่ 14 เวลา 10.00 น. ที่สำนักงานใหญ่",
    text: "เรียนคุณณภัทร\n\nขอยืนยันการประชุมในวันพฤหัสบดีนี้ เวลา 10.00 น. ที่ห้องประชุมชั้น 5 ครับ กรุณานำเอกสารสรุปงบประมาณมาด้วย\n\nหากต้องการเลื่อนเวลา รบกวนแจ้งล่วงหน้าหนึ่งวันนะครับ\n\nขอบคุณครับ\nสมชาย",
    labels: ["l2"],
  },
  {
    from: ["田中 愛子", "aiko.tanaka@hanabi.example"],
    subject: "来週の打ち合わせについて",
    text: "ナパット様\n\nお世話になっております。来週の打ち合わせの件ですが、火曜日の午後はいかがでしょうか。\n資料は前日までにお送りいたします。\n\nどうぞよろしくお願いいたします。\n田中",
  },
  {
    from: ["The Morning Post", "hello@morningpost.example"],
    subject: "Three things before coffee",
    text: "Good morning! Three things worth knowing before your first coffee.",
    html: newsletter("Three things before coffee", "#b4532a"),
    category: "updates",
  },
  {
    from: ["Orchid Books", "offers@orchidbooks.example"],
    subject: "🌿 Weekend only: 30% off everything on the summer reading table, delivery included",
    text: "Weekend only: 30% off everything on the summer reading table.",
    html: newsletter("30% off the summer table", "#1d6b3c"),
    category: "promotions",
  },
  {
    from: ["Pixelgram", "notify@pixelgram.example"],
    subject: "Mali and 4 others liked your photo",
    text: "Mali, Jonas and 3 others liked your photo. See what's new with the people you follow.",
    category: "social",
  },
  {
    from: ["Jonas Berg", "jonas@bergundsohn.example"],
    subject: "Re: Invoice 2291",
    text: "Paid this morning, thank you for the reminder!\n\nJonas\n\nOn Mon, Dec 14, 2026 at 9:12 AM Napat Wongsa <napat@example.com> wrote:\n> Dear Jonas,\n> a friendly reminder about invoice 2291.\n> Best regards,\n> Napat",
  },
  {
    from: ["Account Security", "security@examp1e-bank.example"],
    subject: "Urgent: verify your account within 24 hours",
    text: "We noticed a problem with your account. Verify your password now or it will be closed.",
    risk: {
      level: "danger",
      reasons: [
        { code: "lookalike", level: "danger", detail: "example-bank.example" },
        { code: "urgent-new", level: "caution" },
      ],
    },
  },
  {
    from: [
      "Clinic Appointment Desk of the University Hospital of Northern Thailand",
      "desk@hospital.example",
    ],
    subject: "",
    text: "Your appointment is on Monday at 8:30. Please do not eat after midnight.",
    labels: ["l1", "l3"],
  },
  {
    from: ["Cloudbox", "no-reply@cloudbox.example"],
    subject: "Your sign-in code is 481 203",
    text: "Your sign-in code is 481 203. It works for 10 minutes. If this wasn't you, change your password.",
    category: "updates",
  },
  {
    from: ["ธนาคารสยามพัฒนา", "statement@siambank.example"],
    subject: "ใบแจ้งยอดบัญชีประจำเดือนพฤศจิกายนพร้อมให้ดาวน์โหลดแล้ว",
    text: "ใบแจ้งยอดบัญชีของท่านพร้อมแล้ว กรุณาเข้าสู่ระบบเพื่อดาวน์โหลดเอกสาร",
    category: "updates",
    files: [["statement-11-2569.pdf", "application/pdf", 96_000]],
  },
  {
    from: ["", "ola.nordmann@fjordpost.example"],
    subject: "Boat",
    text: "The boat is in the water. Come by when you like.",
    risk: {
      level: "caution",
      reasons: [{ code: "reply-to", level: "caution", detail: "ola@other.example" }],
    },
  },
];
