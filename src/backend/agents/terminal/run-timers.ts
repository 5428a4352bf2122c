/** The timers of one program's run, by name. None keeps the back end alive, and none fires after `stop`. */
export class RunTimers {
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #onError: (err: unknown, timer: string) => void

  constructor(onError: (err: unknown, timer: string) => void) {
    this.#onError = onError
  }

  /** Sets a timer, in place of one with the same name. */
  set(name: string, ms: number, fire: () => unknown): void {
    this.clear(name)
    const timer = setTimeout(() => {
      this.#timers.delete(name)
      Promise.try(fire).catch((err: unknown) => this.#onError(err, name))
    }, ms)
    this.#timers.set(name, timer.unref())
  }

  has(name: string): boolean {
    return this.#timers.has(name)
  }

  /** Stops a timer. False when there was none of this name. */
  clear(name: string): boolean {
    clearTimeout(this.#timers.get(name))
    return this.#timers.delete(name)
  }

  stop(): void {
    for (const name of this.#timers.keys()) this.clear(name)
  }
}
