import { setTimeout as sleep } from 'node:timers/promises'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import type { SessionIndexer } from './session-indexer.ts'

type JobMode = 'tail' | 'whole'

export interface JobQueueOptions {
  worker: Pick<SearchWorker, 'settled'>
  findIndexer: (sessionId: string) => SessionIndexer | undefined
  /** Called when a session was read as far as possible. */
  onRead: (sessionId: string) => void
  onIdle: () => void
  logger: ScopedLogger
}

/** Runs one tail job and one whole job at a time, never two for the same session. */
export interface JobQueue {
  /** Queues a read of what was added to a session. */
  indexTail(sessionId: string): void
  /** Queues a complete read of a session. A read of it that is running is outdated, and stops. */
  indexWhole(sessionId: string): void
  isIdle(): boolean
  close(): void
}

/** How long a job may run before others get their turn. */
const sliceMs = 50
const pauseMs = 10

export function createJobQueue({ worker, findIndexer, onRead, onIdle, logger }: JobQueueOptions): JobQueue {
  const waiting: Record<JobMode, Set<string>> = { tail: new Set(), whole: new Set() }
  const running: Record<JobMode, string | null> = { tail: null, whole: null }
  /** A token for the job that may run for each session. A job whose token was replaced must stop. */
  const tokens = new Map<string, object>()
  let closed = false

  const isIdle = () => Object.values(running).every((job) => !job) && Object.values(waiting).every(({ size }) => !size)

  function add(mode: JobMode, sessionId: string) {
    if (closed) return
    waiting[mode].add(sessionId)
    start(mode)
  }

  function start(mode: JobMode) {
    if (closed || running[mode]) return
    const other = running[mode === 'tail' ? 'whole' : 'tail']
    const sessionId = waiting[mode].values().find((each) => each !== other)
    if (sessionId === undefined) return
    waiting[mode].delete(sessionId)
    running[mode] = sessionId
    void runJob(sessionId, mode).then(() => {
      running[mode] = null
      start('tail')
      start('whole')
      if (!closed && isIdle()) onIdle()
    })
  }

  async function runJob(sessionId: string, mode: JobMode) {
    const token = {}
    tokens.set(sessionId, token)
    const isCurrent = () => !closed && tokens.get(sessionId) === token
    let indexer: SessionIndexer | undefined
    try {
      indexer = findIndexer(sessionId)
      if (indexer) await runToEnd(indexer, sessionId, mode, isCurrent)
    } catch (err) {
      if (closed) return
      logger.warn('transcript search indexing failed', { sessionId, err })
      if (isCurrent()) await noteFailure(indexer, sessionId, err)
    } finally {
      const wasCurrent = isCurrent()
      if (tokens.get(sessionId) === token) tokens.delete(sessionId)
      if (wasCurrent && !waiting.whole.has(sessionId)) onRead(sessionId)
    }
  }

  async function runToEnd(indexer: SessionIndexer, sessionId: string, mode: JobMode, isCurrent: () => boolean) {
    await worker.settled()
    for (;;) {
      const sliceEnd = performance.now() + sliceMs
      const shouldYield = () => performance.now() >= sliceEnd
      const answer =
        mode === 'whole'
          ? await indexer.indexWhole(sessionId, isCurrent, shouldYield)
          : await indexer.indexTail(sessionId, isCurrent, shouldYield)
      if (answer === 'whole-needed' && isCurrent()) waiting.whole.add(sessionId)
      // It found everything in its place, so there is nothing to read anew.
      if (answer === 'done' && isCurrent()) waiting.whole.delete(sessionId)
      if (answer !== 'yield') return
      await sleep(pauseMs)
      if (closed) return
    }
  }

  async function noteFailure(indexer: SessionIndexer | undefined, sessionId: string, err: unknown) {
    try {
      await indexer?.recordFailure(sessionId, errorMessage(err))
    } catch (failure) {
      if (!closed) logger.warn('transcript search failure not recorded', { sessionId, err: failure })
    }
  }

  return {
    indexTail: (sessionId) => add('tail', sessionId),
    indexWhole(sessionId) {
      tokens.delete(sessionId)
      add('whole', sessionId)
    },
    isIdle,
    close() {
      closed = true
      for (const sessions of Object.values(waiting)) sessions.clear()
    },
  }
}
