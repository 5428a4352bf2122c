import type { ScopedLogger } from './logger.ts'

export interface OperationTrace {
  /** Starts to time a named wait. The answered function stops it. */
  measure(name: string): () => void
}

/** Logs how long an operation and its named waits took, however it ends. It never changes the outcome. */
export async function traceOperation<T>(
  logger: ScopedLogger,
  operation: string,
  attributes: Record<string, unknown>,
  run: (trace: OperationTrace) => Promise<T>,
): Promise<T> {
  const waits: Record<string, number> = {}
  const since = (start: number) => Math.round(performance.now() - start)
  const startedAt = performance.now()
  try {
    return await run({
      measure(name) {
        const start = performance.now()
        return () => void (waits[name] = since(start))
      },
    })
  } finally {
    logger.debug('operation traced', { operation, ...attributes, ms: since(startedAt), waits })
  }
}
