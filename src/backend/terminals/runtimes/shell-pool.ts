import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

const maxFailures = 2

/** Keeps one Orbiter started in advance, so that a terminal opens without waiting for one. */
export interface ShellPool<Orbiter> {
  /** Takes the idle Orbiter, if it was started for this key. One for another key is discarded. */
  take(key: string): Orbiter | undefined
  /** Starts another Orbiter in the background, unless there is one or starting them has failed. */
  refill(): void
  /** Ends the idle Orbiter, because the files from which it was started have changed. */
  discard(): void
  /** To be called when starting Orbiters works again. */
  clearFailures(): void
  /** Completes when nothing of the pool runs any more. */
  dispose(): Promise<void>
  readonly hasIdle: boolean
}

export interface PoolEntry<Orbiter> {
  /** Names everything that the Orbiter was started from. */
  key: string
  orbiter: Orbiter
}

export function createShellPool<Orbiter>({
  fill,
  discard: discardOrbiter,
  ended,
  logger,
}: {
  fill: () => Promise<PoolEntry<Orbiter> | undefined>
  discard: (orbiter: Orbiter) => Promise<unknown>
  /** Completes when a pooled Orbiter has ended by itself. */
  ended: (orbiter: Orbiter) => Promise<unknown>
  logger: ScopedLogger
}): ShellPool<Orbiter> {
  let idle: PoolEntry<Orbiter> | undefined
  let filling: Promise<void> | undefined
  let generation = 0
  let failures = 0
  const discards = new Set<Promise<unknown>>()
  let disposal: Promise<void> | undefined

  function discardInBackground({ orbiter }: PoolEntry<Orbiter>) {
    const discarded = discardOrbiter(orbiter)
      .catch((err: unknown) => logger.warn('orbiter: discarding a pooled terminal orbiter failed', { err }))
      .finally(() => discards.delete(discarded))
    discards.add(discarded)
  }

  function discardIdle() {
    const entry = idle
    idle = undefined
    if (entry) discardInBackground(entry)
  }

  async function fillOnce() {
    const begunIn = generation
    let entry: PoolEntry<Orbiter> | undefined
    try {
      entry = await fill()
    } catch (err) {
      failures += 1
      logger.warn('orbiter: starting a pooled terminal orbiter failed', { err, failures })
      if (failures === maxFailures) {
        logger.warn('orbiter: stopped starting an idle shell orbiter until a shell orbiter launch succeeds')
      }
      return
    }
    if (!entry) return
    failures = 0
    if (disposal || generation !== begunIn) return discardInBackground(entry)
    idle = entry
    logger.debug('orbiter: an idle shell orbiter is ready')
    void ended(entry.orbiter).then(() => {
      if (idle === entry) discardIdle()
    })
  }

  return {
    take(key) {
      if (idle?.key !== key) {
        discardIdle()
        return undefined
      }
      const { orbiter } = idle
      idle = undefined
      return orbiter
    },
    refill() {
      if (disposal || idle || filling || failures >= maxFailures) return
      filling = fillOnce().finally(() => (filling = undefined))
    },
    discard() {
      generation += 1
      failures = 0
      discardIdle()
    },
    clearFailures() {
      failures = 0
    },
    dispose() {
      disposal ??= (async () => {
        // From the first moment on a fill that ends must find the pool closed.
        await Promise.resolve()
        discardIdle()
        await filling
        await Promise.all(discards)
      })()
      return disposal
    },
    get hasIdle() {
      return idle !== undefined
    },
  }
}
