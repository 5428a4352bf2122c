import { setTimeout as sleep } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { SearchWorker } from '../worker/worker-client.ts'

export interface UpkeepOptions {
  worker: SearchWorker
  reads: () => TranscriptIndexReads
  /** Whether the index is open and nothing is being indexed. */
  isIdle: () => boolean
  /** Answers how often deletions were written. */
  countDeletionBatches: () => number
  logger: ScopedLogger
}

/** Purges deleted conversations and merges the full-text index while there is nothing better to do. */
export interface Upkeep {
  /** Works until everything is done or the index is needed. */
  run(): Promise<void>
  /** Does one slice of work. False when there was nothing to do. */
  step(): Promise<boolean>
}

const sliceMs = 20
const pauseMs = 50
/** A merge is considered only after this many deletions. */
const mergeableDeletions = 2000

export function createUpkeep({ worker, reads, isIdle, countDeletionBatches, logger }: UpkeepOptions): Upkeep {
  let running = false
  /** The number of deletions at which a merge was last found not to be due. */
  let undueDeletions: number | undefined

  async function purge() {
    const batches = countDeletionBatches()
    const { remaining } = await worker.run('purge-slice', { budgetMs: sliceMs })
    // Sessions that were deleted meanwhile are still to be purged.
    if (!remaining && batches === countDeletionBatches()) {
      await worker.run('set-meta', { key: 'purge_pending', value: '0' })
    }
  }

  async function isMergeDue(): Promise<boolean> {
    const deletions = Number(reads().getMeta('deletions') ?? 0)
    if (deletions < mergeableDeletions || deletions === undueDeletions) return false
    const { merge } = await worker.query('upkeep-due', {})
    undueDeletions = merge ? undefined : deletions
    return merge && isIdle()
  }

  async function step() {
    if (!isIdle()) return false
    await worker.settled()
    if (!isIdle()) return false
    if (reads().getMeta('purge_pending') === '1') {
      await purge()
      return isIdle()
    }
    if (reads().getMeta('merge_round') === undefined && !(await isMergeDue())) return false
    await worker.run('merge-slice', { budgetMs: sliceMs })
    return true
  }

  return {
    step,
    async run() {
      if (running) return
      running = true
      try {
        while (await step()) await sleep(pauseMs)
      } catch (err) {
        if (isIdle()) logger.warn('transcript search upkeep failed', { err })
      } finally {
        running = false
      }
    },
  }
}
