import { randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { Refusal } from "../../common/codedError";

export interface PinRecord {
  v: number;
  salt: string;
  hash: string;
  N: number;
  r: number;
  p: number;
  createdAt: string;
}

type ScryptCost = Pick<PinRecord, "N" | "r" | "p">;

const KEY_LEN = 32;
const MEMORY_MAX = 128 * 1024 * 1024;
const COST: ScryptCost = { N: 2 ** 15, r: 8, p: 1 };

const scryptAsync = promisify<string, Buffer, number, ScryptCost & { maxmem: number }, Buffer>(scrypt);

/** Null for an acceptable PIN, else the code of what is wrong with it. */
export function validatePin(pin: unknown): string | null {
  if (typeof pin !== "string") return "pin-required";
  if (pin.length < 4) return "pin-too-short";
  if (pin.length > 64) return "pin-too-long";
  if (/\s/.test(pin)) return "pin-whitespace";
  return null;
}

export async function hashPin(pin: string): Promise<PinRecord> {
  const fault = validatePin(pin);
  if (fault) throw new Refusal(fault);
  const salt = randomBytes(16);
  const hash = await derive(pin, salt, KEY_LEN, COST);
  return {
    v: 1,
    salt: salt.toString("base64"),
    hash: hash.toString("base64"),
    ...COST,
    createdAt: new Date().toISOString(),
  };
}

export async function verifyPin(pin: unknown, record: PinRecord | null): Promise<boolean> {
  if (record?.v !== 1 || typeof pin !== "string") return false;
  try {
    const expected = Buffer.from(record.hash, "base64");
    const actual = await derive(pin, Buffer.from(record.salt, "base64"), expected.length, record);
    return expected.length > 0 && timingSafeEqual(actual, expected);
  } catch {
    return false;
  }
}

function derive(pin: string, salt: Buffer, length: number, { N, r, p }: ScryptCost): Promise<Buffer> {
  return scryptAsync(pin.normalize("NFKC"), salt, length, { N, r, p, maxmem: MEMORY_MAX });
}
