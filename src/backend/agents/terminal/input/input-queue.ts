interface Entry {
  tag: string | undefined
  run(): Promise<void>
  cancel(): void
}

/** What Orvane types into one terminal: one thing after the other, and nothing before the program takes input. */
export class TerminalInputQueue {
  #waiting: Entry[] = []
  #isOpen = false
  #isTyping = false
  #isReleased = false

  /** Whether the program is known to take input. Until then, everything waits. */
  get isOpen(): boolean {
    return this.#isOpen
  }

  get hasPending(): boolean {
    return this.#isTyping || this.#waiting.length > 0
  }

  /** Types in its turn. Answers undefined when the input was withdrawn before that. */
  enqueue<Outcome>(type: () => Promise<Outcome> | Outcome, tag?: string): Promise<Outcome | undefined> {
    const { promise, resolve, reject } = Promise.withResolvers<Outcome | undefined>()
    const entry = { tag, run: () => Promise.try(type).then(resolve, reject), cancel: () => resolve(undefined) }
    if (this.#isReleased) entry.cancel()
    else this.#waiting.push(entry)
    void this.#drain()
    return promise
  }

  markReady(): void {
    this.#isOpen = true
    void this.#drain()
  }

  cancelTagged(tag: string): void {
    for (const entry of this.#waiting) if (entry.tag === tag) entry.cancel()
    this.#waiting = this.#waiting.filter((entry) => entry.tag !== tag)
  }

  /** Ends the queue: nothing more is typed. */
  release(): void {
    this.#isReleased = true
    for (const entry of this.#waiting.splice(0)) entry.cancel()
  }

  async #drain(): Promise<void> {
    if (!this.#isOpen || this.#isTyping) return
    this.#isTyping = true
    for (let entry = this.#waiting.shift(); entry; entry = this.#waiting.shift()) await entry.run()
    this.#isTyping = false
  }
}
