import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Runs a named step of a launch and notes how long it took. The outcome stays as it is. */
export type TimeStep = <T>(step: string, work: () => Promise<T>) => Promise<T>

export function createStepTimer(logger: ScopedLogger): TimeStep {
  return async (step, work) => {
    const startedAt = performance.now()
    try {
      return await work()
    } finally {
      logger.debug('orbiter: timed a step', { step, ms: Math.round(performance.now() - startedAt) })
    }
  }
}
