/** Answers what takes it back. */
type Schedule = (run: () => void, delayMs: number) => () => void

interface DwellPresenceOptions {
  /**
   * Called when the held value changes, not at each report.
   */
  onChange: (held: boolean) => void
  /** What holds before the first report. */
  value?: boolean
  schedule?: Schedule
  dwellMs?: number
  hideDelayMs?: number
}

const scheduleTimer: Schedule = (run, delayMs) => {
  const timer = setTimeout(run, delayMs)
  return () => clearTimeout(timer)
}

/** Whether somebody has something before them, and not only while it passes by: both sides have to last. */
export class DwellPresence {
  readonly #options: Required<DwellPresenceOptions>
  /**
   * What was reported last, even if it has not lasted yet.
   */
  #present: boolean
  /**
   * What was told last. It follows `#present` once that has lasted.
   */
  #held: boolean
  #cancelDwell: (() => void) | undefined
  #cancelHide: (() => void) | undefined

  constructor(options: DwellPresenceOptions) {
    this.#options = { value: false, schedule: scheduleTimer, dwellMs: 150, hideDelayMs: 2000, ...options }
    // Both sides start alike, so the initial value is not told.
    this.#present = this.#held = this.#options.value
  }

  get value(): boolean {
    return this.#held
  }

  /**
   * Each report takes back the wait for the other side. A repeated one does not prolong its own
   * wait: with 150 ms, reports of presence at 0 and 100 settle at 150, not at 250.
   */
  report(present: boolean): void {
    this.#present = present
    const { schedule, dwellMs, hideDelayMs } = this.#options
    if (present) {
      this.#cancelHide?.()
      this.#cancelHide = undefined
      if (!this.#held) this.#cancelDwell ??= schedule(() => this.#settle(true), dwellMs)
    } else {
      this.#cancelDwell?.()
      this.#cancelDwell = undefined
      if (this.#held) this.#cancelHide ??= schedule(() => this.#settle(false), hideDelayMs)
    }
  }

  /** Keeps the value. */
  cancelTimers(): void {
    this.#cancelDwell?.()
    this.#cancelHide?.()
    this.#cancelDwell = this.#cancelHide = undefined
  }

  /**
   * The handles are cleared first, so that the next report can plan again. The comparison then
   * drops a call whose side no longer holds or was already told.
   */
  #settle(held: boolean): void {
    this.#cancelDwell = this.#cancelHide = undefined
    if (this.#present !== held || this.#held === held) return
    this.#held = held
    this.#options.onChange(held)
  }
}
