const maxActive = 3
const maxPerKey = 2

/**
 * Limits the file-system calls in flight, overall and for each key. A call that hangs keeps its thread, so the calls of
 * one dead network drive must not take all the threads that the back end has.
 */
export class FileSystemGate {
  readonly #timeoutMs: number
  readonly #maxThreads: number
  readonly #busy = new Map<string, number>()
  readonly #waiting = new Set<{ key: string; start(): void }>()
  #active = 0
  #stuck = 0
  #calls = 0

  constructor(timeoutMs: number, maxThreads: number) {
    this.#timeoutMs = timeoutMs
    this.#maxThreads = Math.max(1, Math.floor(maxThreads))
  }

  get calls(): number {
    return this.#calls
  }

  get stuckCalls(): number {
    return this.#stuck
  }

  run<T>(key: string, call: () => Promise<T>): Promise<T> {
    return new Promise((resolve) => {
      this.#waiting.add({ key, start: () => resolve(this.#start(key, call)) })
      this.#drain()
    })
  }

  async #start<T>(key: string, call: () => Promise<T>): Promise<T> {
    this.#calls++
    this.#active++
    this.#busy.set(key, (this.#busy.get(key) ?? 0) + 1)
    let isStuck = false
    const timer = setTimeout(() => {
      isStuck = true
      this.#active--
      this.#stuck++
      this.#drain()
    }, this.#timeoutMs).unref()
    try {
      return await call()
    } finally {
      clearTimeout(timer)
      if (isStuck) this.#stuck--
      else this.#active--
      const left = this.#busy.get(key)! - 1
      if (left > 0) this.#busy.set(key, left)
      else this.#busy.delete(key)
      this.#drain()
    }
  }

  #drain() {
    for (const waiter of this.#waiting) {
      if (this.#active >= maxActive || this.#active + this.#stuck >= this.#maxThreads) return
      if ((this.#busy.get(waiter.key) ?? 0) >= maxPerKey) continue
      this.#waiting.delete(waiter)
      waiter.start()
    }
  }
}
