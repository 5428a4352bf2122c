import type { GitPriority } from './run-options.ts'

/** Commands that talk to a remote wait among themselves: a few slow fetches must not hold up every local read. */
export type QueueName = GitPriority | 'default' | 'network' | 'background-network'

export const queueLimits: Record<QueueName, number> = {
  interactive: 8,
  default: 8,
  background: 3,
  network: 8,
  // Fetches have no time limit, so those that stalled on a dead connection would keep every push waiting for good.
  'background-network': 8,
}

interface Waiter {
  /** Set for a read. */
  readsFrom: string | undefined
  start(): void
}

/** The commands of one priority: at most `maxConcurrent` run, the others wait in order. */
export class CommandQueue {
  readonly maxConcurrent: number
  readonly #waiting = new Set<Waiter>()
  #active = 0

  constructor(maxConcurrent: number) {
    this.maxConcurrent = maxConcurrent
  }

  get active(): number {
    return this.#active
  }

  get queued(): number {
    return this.#waiting.size
  }

  /** Answers what gives the slot back, or nothing when the signal fired first. */
  acquire(readsFrom: string | undefined, signal: AbortSignal | undefined): Promise<(() => void) | undefined> {
    if (signal?.aborted) return Promise.resolve(undefined)
    return new Promise((resolve) => {
      const giveUp = () => {
        this.#waiting.delete(waiter)
        resolve(undefined)
      }
      const waiter: Waiter = {
        readsFrom,
        start: () => {
          signal?.removeEventListener('abort', giveUp)
          let held = true
          resolve(() => {
            if (!held) return
            held = false
            this.#active--
            this.#drain()
          })
        },
      }
      signal?.addEventListener('abort', giveUp, { once: true })
      this.#waiting.add(waiter)
      this.#drain()
    })
  }

  /** The waiting reads of these repositories lose their places and queue anew. A write keeps its place. */
  requeueReads(repoPaths: ReadonlySet<string>): void {
    for (const waiter of [...this.#waiting].filter(({ readsFrom }) => readsFrom && repoPaths.has(readsFrom))) {
      this.#waiting.delete(waiter)
      this.#waiting.add(waiter)
    }
  }

  #drain() {
    for (const waiter of this.#waiting) {
      if (this.#active >= this.maxConcurrent) return
      this.#waiting.delete(waiter)
      this.#active++
      waiter.start()
    }
  }
}
