import { setImmediate as nextTurn } from 'node:timers/promises'
import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import { createBackfill } from './backfill.ts'
import { createCandidateList } from './candidates.ts'
import { createCatchUp } from './catch-up.ts'
import { createDeletions } from './deletions.ts'
import { createJobQueue } from './job-queue.ts'
import type { SessionIndexer } from './session-indexer.ts'
import { createUpkeep } from './upkeep.ts'

export interface SchedulerOptions {
  worker: SearchWorker
  reads: () => TranscriptIndexReads
  indexers: SessionIndexer[]
  /** Finds the indexer of a session; undefined when the session isn't stored. */
  findIndexer: (sessionId: string) => SessionIndexer | undefined
  /** Answers which of these sessions are no longer stored. */
  findDeleted: (sessionIds: string[]) => string[]
  onProgress: () => void
  logger: ScopedLogger
}

/** Decides what is indexed when. */
export interface TranscriptIndexScheduler {
  /** To be called once the index is open. When the index was in use before, indexing continues. */
  start(): void
  /**
   * To be called when the person opens the search. The first time starts indexing for good; `progress` then tells how
   * much is still to be read.
   */
  opened(): Promise<void>
  progress(): Pick<TranscriptSearchStatus, 'activated' | 'backfill'>
  /** Indexes what was added to a session. */
  indexTail(sessionId: string): void
  /** Indexes a session anew, because its stored data changed. */
  indexWhole(sessionId: string): void
  noteDeleted(sessionIds: string[]): void
  close(): Promise<void>
}

const catchUpEveryMs = 60 * 60_000
/** How long to wait after a start. Sessions whose agents outlived the restart are attached again by then. */
const startDelayMs = 10_000
const checkedAtOnce = 200

export function createTranscriptIndexScheduler(options: SchedulerOptions): TranscriptIndexScheduler {
  const { worker, reads, indexers, findIndexer, findDeleted, onProgress, logger } = options
  let closed = false
  let activated = false
  let timers: NodeJS.Timeout[] = []

  const report = (message: string) => (err: unknown) => {
    if (!closed) logger.warn(message, { err })
  }
  const reportListing = report('transcript search listing failed')
  const reportOpening = report('transcript search open failed')

  const jobs = createJobQueue({
    worker,
    findIndexer,
    onRead: (sessionId) => backfill.noteRead(sessionId),
    onIdle: () => void settle(),
    logger,
  })
  const indexTail = (sessionId: string) => {
    if (activated) jobs.indexTail(sessionId)
  }
  const indexWhole = (sessionId: string) => {
    if (activated) jobs.indexWhole(sessionId)
  }
  const listCandidates = createCandidateList(indexers, reportListing)
  const backfill = createBackfill({ worker, reads, listCandidates, indexWhole, onProgress })
  const catchUp = createCatchUp({
    reads,
    indexers,
    listCandidates,
    indexTail,
    isClosed: () => closed,
    reportFailure: reportListing,
  })
  const deletions = createDeletions({
    worker,
    findDeleted,
    onKept: indexTail,
    onRecorded: () => void upkeep.run(),
    logger,
  })
  const upkeep = createUpkeep({
    worker,
    reads,
    isIdle: () => !closed && jobs.isIdle(),
    countDeletionBatches: () => deletions.batches,
    logger,
  })

  /** Notes that everything that was found is indexed. */
  async function settle() {
    const horizon = catchUp.takeOperations()
    if (horizon.length > 0) {
      const operations = [...horizon, ...deletions.takeOperations()]
      await worker.run('batch', { operations }).catch(report('transcript search progress not recorded'))
    }
    await upkeep.run()
  }

  async function listChanged() {
    if (activated) await catchUp.list()
    if (jobs.isIdle()) await settle()
  }

  /** Looks for deletions that nobody announced: from while the index was closed, or right before the back end died. */
  async function findUnnoticedDeletions() {
    const sessionIds = reads().listSessionIds()
    for (let index = 0; index < sessionIds.length && !closed; index += checkedAtOnce) {
      deletions.note(findDeleted(sessionIds.slice(index, index + checkedAtOnce)))
      await nextTurn()
    }
  }

  let background: Promise<void> = Promise.resolve()
  function runInBackground(work: () => Promise<void>): Promise<void> {
    background = background.then(() => (closed ? undefined : work())).catch(reportOpening)
    return background
  }

  return {
    start() {
      activated = reads().getMeta('activated_at') !== undefined
      const goOn = () => {
        void runInBackground(findUnnoticedDeletions)
        if (activated) void runInBackground(backfill.start).then(onProgress)
        void runInBackground(listChanged)
      }
      timers = [
        setTimeout(goOn, startDelayMs).unref(),
        setInterval(() => void runInBackground(listChanged), catchUpEveryMs).unref(),
      ]
    },
    async opened() {
      if (closed) return
      const isFirst = !activated
      if (isFirst) {
        activated = true
        const request = { key: 'activated_at', value: String(Date.now()) } as const
        await worker.run('set-meta', request).catch(report('transcript search open not recorded'))
      }
      const listed = runInBackground(backfill.start).then(() => {
        if (isFirst) onProgress()
      })
      void listChanged().catch(reportOpening)
      // Before that, whoever asks at once would take an index that is still empty for one that found nothing.
      if (reads().getMeta('backfilled_at') === undefined) await listed
    },
    progress: () => ({ activated, backfill: backfill.progress() }),
    indexTail,
    indexWhole,
    noteDeleted: deletions.note,
    async close() {
      if (closed) return
      closed = true
      timers.forEach(clearTimeout)
      jobs.close()
      await deletions.flush()
    },
  }
}
