import { Refusal } from "../../common/codedError";
import type { LockState } from "../../common/records/security";
import type { LockSettings } from "../../common/records/settings";
import { SerialQueue } from "../../common/serialQueue";
import type { SecretStore } from "../secrets/secretStore";
import { hashPin, type PinRecord, validatePin, verifyPin } from "./pin";

const PIN_REF = "applock.pin";
const FAILURES_MAX = 5;
const LOCKOUT_MS = 30_000;
const IDLE_POLL_MS = 15_000;

interface LockWindow {
  on(signal: "hide" | "minimize", listener: () => void): unknown;
}

interface LockMachine {
  /** The machine's screen was locked, or it is about to sleep. */
  on(signal: "lock" | "suspend", listener: () => void): unknown;
  idleSeconds(): number;
  clipboard: { clear(): void };
}

/** The system's own way to recognise its user, such as Windows Hello. */
interface UserCheck {
  available(): Promise<boolean>;
  verify(): Promise<boolean>;
}

/** Hides the mail until the PIN or Windows Hello unlocks it. Background work continues. */
export class AppLock {
  private locked = false;
  private failures = 0;
  private lockedOutUntil = 0;
  private readonly attemptQueue = new SerialQueue();
  private machine: LockMachine | null = null;
  private idleTimer: NodeJS.Timeout | undefined;

  constructor(
    private readonly secrets: SecretStore,
    private readonly settings: () => LockSettings,
    private readonly onLockChange: (locked: boolean) => void,
    private readonly hello: UserCheck | null,
  ) {}

  /** Call once, when the main window exists and before its first request is handled. */
  start(window: LockWindow, machine: LockMachine): void {
    this.machine = machine;
    if (this.settings().onStartup) this.lock();
    this.watch(window);
    machine.on("lock", () => this.lock());
    machine.on("suspend", () => this.lock());
    this.idleTimer = setInterval(() => this.lockWhenIdle(machine), IDLE_POLL_MS);
  }

  /** For a main window that was opened later. */
  watch(window: LockWindow): void {
    const lockWhenHidden = () => {
      if (this.settings().onMinimize) this.lock();
    };
    window.on("minimize", lockWhenHidden);
    window.on("hide", lockWhenHidden);
  }

  stop(): void {
    clearInterval(this.idleTimer);
  }

  isLocked(): boolean {
    return this.locked;
  }

  /** Whether the user has set a PIN. */
  pinSet(): boolean {
    return this.pinRecord() !== null;
  }

  async state(): Promise<LockState> {
    const helloAvailable = await this.helloAvailable();
    return {
      locked: this.locked,
      pinSet: this.pinSet(),
      helloAvailable,
      retryAfter: Math.max(0, Math.ceil((this.lockedOutUntil - Date.now()) / 1000)),
    };
  }

  lock(): void {
    const { enabled, clearClipboard } = this.settings();
    // Without a PIN nothing could open the lock again.
    if (this.locked || !enabled || !this.pinSet()) return;
    this.locked = true;
    if (clearClipboard) this.machine?.clipboard.clear();
    this.onLockChange(true);
  }

  /** One attempt at a time, so that a burst of guesses can't slip past the count of failures. */
  unlockPin(pin: string): Promise<boolean> {
    return this.attemptQueue.run(() => this.tryPin(pin));
  }

  async unlockHello(): Promise<boolean> {
    if (!this.locked) return true;
    if (!(await this.hello?.verify())) return false;
    this.unlock();
    return true;
  }

  async helloAvailable(): Promise<boolean> {
    return (await this.hello?.available()) ?? false;
  }

  async setPin(pin: string, currentPin?: string): Promise<void> {
    const fault = validatePin(pin);
    if (fault) throw new Refusal(fault);
    const stored = this.pinRecord();
    if (stored && !(await verifyPin(currentPin, stored))) throw new Refusal("pin-current-wrong");
    this.secrets.setJson(PIN_REF, await hashPin(pin));
  }

  async clearPin(currentPin: string): Promise<boolean> {
    const stored = this.pinRecord();
    if (stored && !(await verifyPin(currentPin, stored))) return false;
    if (stored) this.secrets.delete(PIN_REF);
    return true;
  }

  private async tryPin(pin: string): Promise<boolean> {
    if (!this.locked) return true;
    if (Date.now() < this.lockedOutUntil) return false;
    if (await verifyPin(pin, this.pinRecord())) {
      this.unlock();
      return true;
    }
    this.failures += 1;
    if (this.failures === FAILURES_MAX) {
      this.failures = 0;
      this.lockedOutUntil = Date.now() + LOCKOUT_MS;
    }
    return false;
  }

  private unlock(): void {
    this.locked = false;
    this.failures = 0;
    this.lockedOutUntil = 0;
    this.onLockChange(false);
  }

  private pinRecord(): PinRecord | null {
    return this.secrets.getJson<PinRecord>(PIN_REF);
  }

  private lockWhenIdle(machine: LockMachine): void {
    const { enabled, idleMinutes } = this.settings();
    if (!enabled || idleMinutes <= 0 || this.locked) return;
    if (machine.idleSeconds() >= idleMinutes * 60) this.lock();
  }
}
