import type { TextsOf } from "../catalogue";
import type { contacts as english } from "../en/contacts";

export const contacts: TextsOf<typeof english> = {
  "contacts.local":
    "รายชื่อติดต่อของคุณอยู่ในเครื่องนี้ Nuvelo Mail อ่านจากบัญชีของคุณและเก็บไว้ในฐานข้อมูลที่เข้ารหัสในเครื่อง โดยไม่ส่งให้ Kestro Vandu",
  "contacts.suggestions":
    "เมื่อพิมพ์ในช่องถึง สำเนา หรือสำเนาลับ Nuvelo Mail จะแนะนำรายชื่อติดต่อและผู้ที่คุณเคยส่งอีเมลหรือตอบกลับ แต่ไม่แนะนำจดหมายข่าวและผู้ส่งที่ไม่รับการตอบกลับ",
  "contacts.serverUrl": "เซิร์ฟเวอร์สมุดที่อยู่ (CardDAV)",
  "contacts.export": "ส่งออกเป็น vCard…",
  "contacts.counts": "นำเข้า {imported} · ซิงค์ {synced} · จากอีเมลของคุณ {mail}",
  "contacts.sync.title": "ซิงค์รายชื่อติดต่อ",
  "contacts.sync.hint": "ทุก 6 ชั่วโมง และเมื่อคุณกดซิงค์ตอนนี้",
  "contacts.sync.toggle": "ซิงค์รายชื่อติดต่อจาก {email}",
  "contacts.sync.now": "ซิงค์ตอนนี้",
  "contacts.sync.syncing": "กำลังซิงค์…",
  "contacts.sync.count": "{n} รายชื่อ",
  "contacts.sync.last": "ซิงค์ล่าสุด {when}",
  "contacts.sync.never": "ยังไม่ได้ซิงค์",
  "contacts.source.google": "รายชื่อติดต่อของ Google",
  "contacts.source.microsoft": "รายชื่อติดต่อของ Microsoft 365 / Outlook",
  "contacts.source.carddav": "สมุดที่อยู่ CardDAV",
  "contacts.source.import": "นำเข้า",
  "contacts.source.mail": "จากอีเมลของคุณ",
  "contacts.err.auth":
    "เซิร์ฟเวอร์สมุดที่อยู่ไม่ยอมรับรหัสผ่านของบัญชีนี้ หากใช้รหัสผ่านสำหรับแอป โปรดตรวจสอบว่าอนุญาตให้ใช้รายชื่อติดต่อ",
  "contacts.err.scope": "โปรดเข้าสู่ระบบบัญชีนี้อีกครั้งและอนุญาตให้เข้าถึงรายชื่อติดต่อ",
  "contacts.err.not-found": "ไม่พบสมุดที่อยู่ของบัญชีนี้ หากผู้ให้บริการของคุณมี CardDAV โปรดใส่ที่อยู่ด้านล่าง",
  "contacts.err.unconfirmed":
    "ดูเหมือนว่ามีสมุดที่อยู่ตามที่อยู่ด้านล่าง กดบันทึกเฉพาะเมื่อเป็นของผู้ให้บริการอีเมลของคุณ เพราะเซิร์ฟเวอร์นี้จะได้รับรหัสผ่านของบัญชีนี้",
  "contacts.err.unsupported-google":
    'รายชื่อติดต่อของ Google ต้องใช้ "เข้าสู่ระบบด้วย Google" ซึ่งจะมีให้ใช้เร็ว ๆ นี้ คำแนะนำจากอีเมลของคุณยังใช้ได้',
  "contacts.err.unsupported-microsoft":
    'รายชื่อติดต่อของ Microsoft ต้องใช้ "เข้าสู่ระบบด้วย Microsoft" ซึ่งจะมีให้ใช้เร็ว ๆ นี้ คำแนะนำจากอีเมลของคุณยังใช้ได้',
  "contacts.err.oauth-unavailable": "รายชื่อติดต่อจากบัญชีนี้ต้องใช้การเข้าสู่ระบบในคลิกเดียว ซึ่งยังไม่มีในรุ่นนี้",
  "contacts.err.network": "ติดต่อเซิร์ฟเวอร์รายชื่อไม่ได้ Nuvelo Mail จะลองใหม่ภายหลัง",
  "contacts.err.server": "เซิร์ฟเวอร์รายชื่อแจ้งข้อผิดพลาด Nuvelo Mail จะลองใหม่ภายหลัง",
  "contacts.serverUrl.placeholder": "ค้นหาให้อัตโนมัติ",
  "contacts.serverUrl.hint": "เว้นว่างไว้เพื่อค้นหาอัตโนมัติ (iCloud, Fastmail, Yahoo และผู้ให้บริการส่วนใหญ่ที่มี CardDAV)",
  "contacts.serverUrl.save": "บันทึก",
  "contacts.serverUrl.invalid": "โปรดใส่ที่อยู่ที่ขึ้นต้นด้วย https://",
  "contacts.import.title": "นำเข้าและส่งออก",
  "contacts.import.formats": "vCard (.vcf) หรือ CSV จากรายชื่อติดต่อของ Google หรือ Outlook",
  "contacts.import.button": "นำเข้ารายชื่อติดต่อ…",
  "contacts.import.done": "นำเข้าแล้ว {n} รายชื่อ",
  "contacts.import.none": "ไม่พบรายชื่อที่มีที่อยู่อีเมลหรือเบอร์โทรศัพท์ในไฟล์นี้",
  "contacts.import.badFormat": "ไฟล์นี้ไม่ใช่ไฟล์รายชื่อติดต่อแบบ vCard หรือ CSV",
  "contacts.import.tooBig": "ไฟล์นี้ใหญ่เกินกว่าจะนำเข้าได้ (ไม่เกิน 25 MB)",
  "contacts.export.includeMail": "รวมผู้ที่คุณเคยส่งอีเมลถึง",
  "contacts.export.done": "บันทึกแล้ว {n} รายชื่อ",
  "contacts.remove.title": "นำรายชื่อติดต่อออก",
  "contacts.remove.hint": "นำออกจากเครื่องนี้เท่านั้น ไม่ลบอะไรในบัญชีของคุณ รายชื่อที่ซิงค์ไว้จะหยุดซิงค์จนกว่าคุณจะเปิดอีกครั้ง",
  "contacts.remove.imported": "นำรายชื่อที่นำเข้าออก",
  "contacts.remove.synced": "นำรายชื่อที่ซิงค์ไว้ออก",
  "contacts.remove.confirmImported": "นำรายชื่อที่นำเข้าทั้งหมดออกจากเครื่องนี้หรือไม่",
  "contacts.remove.confirmSynced": "นำรายชื่อที่ซิงค์ไว้ทั้งหมดออกจากเครื่องนี้และหยุดซิงค์หรือไม่",
  "contacts.remove.done": "นำออกแล้ว {n} รายชื่อ",
};
