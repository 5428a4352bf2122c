import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IndexOperation } from '../worker/protocol.ts'
import type { SearchWorker } from '../worker/worker-client.ts'

export interface DeletionsOptions {
  worker: SearchWorker
  /** Answers which of these sessions are no longer stored. */
  findDeleted: (sessionIds: string[]) => string[]
  /** Called for a session whose deletion was announced, but which still exists. */
  onKept: (sessionId: string) => void
  /** Called when there is something to purge. */
  onRecorded: () => void
  logger: ScopedLogger
}

/** Removes deleted sessions from the index, once they are really gone. */
export interface Deletions {
  /** Notes sessions that are about to be deleted, or just were. */
  note: (sessionIds: string[]) => void
  /** Writes the noted deletions into the index. */
  flush(): Promise<void>
  /** Answers the operations that write the noted deletions, for writing them together with others. */
  takeOperations(): IndexOperation[]
  /** How often deletions were written. */
  readonly batches: number
}

/** How long to wait before checking announced deletions, which usually happen at once. */
const flushDelayMs = 500

export function createDeletions({ worker, findDeleted, onKept, onRecorded, logger }: DeletionsOptions): Deletions {
  const noted = new Set<string>()
  let timer: NodeJS.Timeout | undefined
  let batches = 0

  function take() {
    clearTimeout(timer)
    timer = undefined
    const sessionIds = [...noted]
    noted.clear()
    const deleted = new Set(sessionIds.length > 0 ? findDeleted(sessionIds) : [])
    if (deleted.size > 0) batches += 1
    const operations: IndexOperation[] =
      deleted.size > 0 ? [{ kind: 'tombstone', sessionIds: [...deleted], at: Date.now() }] : []
    return { operations, kept: sessionIds.filter((sessionId) => !deleted.has(sessionId)) }
  }

  const reportFailure = (err: unknown) => logger.warn('transcript search delete not recorded', { err })

  async function flush() {
    try {
      const { operations, kept } = take()
      kept.forEach(onKept)
      if (operations.length === 0) return
      await worker.run('batch', { operations })
      onRecorded()
    } catch (err) {
      reportFailure(err)
    }
  }

  return {
    note(sessionIds) {
      for (const sessionId of sessionIds) noted.add(sessionId)
      if (noted.size > 0) timer ??= setTimeout(() => void flush(), flushDelayMs)
    },
    flush,
    takeOperations() {
      try {
        return take().operations
      } catch (err) {
        reportFailure(err)
        return []
      }
    },
    get batches() {
      return batches
    },
  }
}
