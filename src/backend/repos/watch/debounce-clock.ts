/** The longest timer that is set, so that an infinite due time is one, too. */
const maxTimerMs = 60 * 60_000

/** Is due once no note came for the delay, and at the latest the maximum wait after the first. Both may change any time. */
export class DebounceClock {
  readonly #getDelayMs: () => number
  readonly #getMaxWaitMs: () => number
  readonly #onDue: () => void
  #active = false
  #paused = false
  #firstAt = 0
  #lastAt = 0
  #resumeDueAt: number | undefined
  #timer: NodeJS.Timeout | undefined
  #timerDueAt = 0

  constructor(getDelayMs: () => number, getMaxWaitMs: () => number, onDue: () => void) {
    this.#getDelayMs = getDelayMs
    this.#getMaxWaitMs = getMaxWaitMs
    this.#onDue = onDue
  }

  note(): void {
    this.#lastAt = performance.now()
    if (!this.#active) this.#firstAt = this.#lastAt
    this.#active = true
    if (this.#paused) return
    this.#resumeDueAt = undefined
    if (this.#timer) this.rearmIfEarlier()
    else this.#arm()
  }

  rearmIfEarlier(): void {
    if (this.#timer && this.#dueAt() < this.#timerDueAt) this.#arm()
  }

  suspend(): void {
    this.#paused = true
    this.#stopTimer()
  }

  resume(delayMs = this.#getDelayMs()): void {
    this.#paused = false
    if (!this.#active) return
    this.#firstAt = performance.now()
    this.#resumeDueAt = this.#firstAt + delayMs
    this.#arm()
  }

  cancel(): void {
    this.#active = false
    this.#resumeDueAt = undefined
    this.#stopTimer()
  }

  #dueAt(): number {
    return this.#resumeDueAt ?? Math.min(this.#lastAt + this.#getDelayMs(), this.#firstAt + this.#getMaxWaitMs())
  }

  #arm() {
    this.#stopTimer()
    this.#timerDueAt = this.#dueAt()
    const delayMs = Math.min(Math.max(0, Math.ceil(this.#timerDueAt - performance.now())), maxTimerMs)
    this.#timer = setTimeout(() => {
      if (this.#dueAt() > performance.now()) return this.#arm()
      this.cancel()
      this.#onDue()
    }, delayMs).unref()
  }

  #stopTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
