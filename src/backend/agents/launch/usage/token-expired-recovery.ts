import type { UsageSnapshot } from '#common/agents/usage.ts'
import { isSnapshotCurrent } from './snapshot-rules.ts'

const retryGridMs = [15_000, 30_000, 60_000, 120_000, 300_000]
/** How many expired readings in a row are not shown: the program renews its token when it next works. */
const suppressionLimit = 3

interface RecoveryHandlers {
  mayRecover(): boolean
  isStillExpired(): Promise<boolean>
  onRenewed(): void
}

/** Looks again and again whether an agent program has renewed its expired token, and gives up at the end of a grid. */
export class TokenExpiredRecovery {
  #streak = 0
  #nextStep = 0
  #isRunning = false
  #timer: NodeJS.Timeout | undefined
  /** Counts the recoveries: timers and checks of an earlier one are stale. */
  #epoch = 0
  #checkingEpoch: number | null = null

  get isRunning(): boolean {
    return this.#isRunning
  }

  get hasPendingRetry(): boolean {
    return this.#timer !== undefined || this.#checkingEpoch === this.#epoch
  }

  recordResult(expired: boolean): void {
    this.#streak = expired ? this.#streak + 1 : 0
  }

  shouldSuppress(snapshot: UsageSnapshot | null, now: number): boolean {
    return this.#streak <= suppressionLimit && isSnapshotCurrent(snapshot, now)
  }

  start(): void {
    this.stop()
    this.#isRunning = true
  }

  stop(): void {
    this.suspend()
    this.#isRunning = false
    this.#nextStep = 0
  }

  suspend(): void {
    this.#epoch++
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  schedule(handlers: RecoveryHandlers): void {
    this.suspend()
    const delayMs = this.#isRunning ? retryGridMs[this.#nextStep] : undefined
    if (delayMs === undefined) return this.stop()
    this.#timer = setTimeout(() => void this.#check(handlers), delayMs).unref()
  }

  async #check(handlers: RecoveryHandlers): Promise<void> {
    this.#timer = undefined
    if (!handlers.mayRecover()) return
    const epoch = (this.#checkingEpoch = this.#epoch)
    const isExpired = await handlers.isStillExpired().catch(() => true)
    if (epoch !== this.#epoch) return
    this.#checkingEpoch = null
    if (!handlers.mayRecover()) return
    this.#nextStep++
    if (isExpired) this.schedule(handlers)
    else handlers.onRenewed()
  }
}
