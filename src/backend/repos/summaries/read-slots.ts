const maxReads = 6
const maxReadsPerRepository = 3

/** Keeps one fetch in a repository of fifty worktrees from starting fifty reads at once. */
export class ReadSlots {
  /** One repository key for each read that runs. */
  readonly #running: string[] = []
  /** In the order in which they began to wait. */
  readonly #waiting = new Set<{ key: string; start(): void }>()

  /** A read whose signal fires while it waits never runs, and answers nothing. */
  async run<T>(key: string, signal: AbortSignal, read: () => Promise<T>): Promise<T | undefined> {
    if (signal.aborted) return undefined
    const turn = Promise.withResolvers<boolean>()
    const waiter = { key, start: () => turn.resolve(true) }
    const giveUp = () => this.#waiting.delete(waiter) && turn.resolve(false)
    signal.addEventListener('abort', giveUp)
    this.#waiting.add(waiter)
    this.#wake()
    const hasSlot = await turn.promise
    signal.removeEventListener('abort', giveUp)
    if (!hasSlot) return undefined
    try {
      return await read()
    } finally {
      this.#running.splice(this.#running.indexOf(key), 1)
      this.#wake()
    }
  }

  #wake(): void {
    for (const waiter of this.#waiting) {
      if (this.#running.length >= maxReads) return
      if (this.#running.filter((key) => key === waiter.key).length >= maxReadsPerRepository) continue
      this.#waiting.delete(waiter)
      this.#running.push(waiter.key)
      waiter.start()
    }
  }
}
