/*
 * Runs the job queue against a fake indexer and compares one shared log. Starts and answers of
 * reads, noted failures and the queue's callbacks all go into it, so each comparison checks their
 * order too. Every test waits for the queue to be idle before it compares.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createJobQueue } from './job-queue.ts'
import type { SessionIndexer } from './session-indexer.ts'

type Run = SessionIndexer['indexTail']
const done = async () => 'done' as const

function createTestQueue(runs: { tail?: Run; whole?: SessionIndexer['indexWhole'] }) {
  const log: string[] = []
  // Logs the start before the run and the answer after it. A run that throws leaves only its
  // start, which is why 'tail bad' has no answer below.
  const noted =
    <Answer>(mode: string, run: (...args: Parameters<Run>) => Promise<Answer>) =>
    async (...args: Parameters<Run>) => {
      log.push(`${mode} ${args[0]}`)
      const answer = await run(...args)
      log.push(`${mode} ${args[0]}: ${String(answer)}`)
      return answer
    }
  const indexer: SessionIndexer = {
    indexTail: noted('tail', runs.tail ?? done),
    indexWhole: noted('whole', runs.whole ?? done),
    recordFailure: async (sessionId, message) => void log.push(`${sessionId} failed: ${message}`),
    listCandidates: async () => [],
    isCurrent: async () => true,
  }
  const { logger, lines } = createRecordingLogger()
  const queue = createJobQueue({
    worker: { settled: async () => {} },
    findIndexer: (sessionId) => (sessionId === 'unknown' ? undefined : indexer),
    onRead: (sessionId) => log.push(`${sessionId} read`),
    onIdle: () => log.push('idle'),
    logger,
  })
  // Looks at the last entry only, so an empty log or one that has grown past 'idle' keeps waiting.
  return { queue, log, lines, idle: () => waitUntil(() => log.at(-1) === 'idle', { what: () => log.join(', ') }) }
}

test('a session whose past has changed is read anew', async () => {
  const { queue, log, idle } = createTestQueue({ tail: async () => 'whole-needed' })
  queue.indexTail('s')
  await idle()
  expect(log).toEqual(['tail s', 'tail s: whole-needed', 'whole s', 'whole s: done', 's read', 'idle'])
})

test('what is being read stops when it is outdated, and the session is read anew', async () => {
  const { queue, log, idle } = createTestQueue({
    async tail(_sessionId, isCurrent) {
      // Holds the read open until the queue outdates it, so the test can't pass unless the later
      // request does that.
      await waitUntil(() => !isCurrent(), { what: 'the job to be outdated' })
      return 'gone'
    },
  })
  queue.indexTail('s')
  // The start is logged just before the read is called, so the second request meets a job already
  // under way.
  await waitUntil(() => log.length > 0, { what: 'the start' })
  queue.indexWhole('s')
  await idle()
  expect(log).toEqual(['tail s', 'tail s: gone', 'whole s', 'whole s: done', 's read', 'idle'])
})

test('a failure is noted on the session, and the others go on', async () => {
  const { queue, log, lines, idle } = createTestQueue({
    async tail(sessionId) {
      if (sessionId === 'bad') throw new Error('disk full')
      return 'done'
    },
  })
  for (const sessionId of ['bad', 'unknown', 'good']) queue.indexTail(sessionId)
  await idle()
  expect(log).toEqual([
    'tail bad',
    'bad failed: disk full',
    'bad read',
    'unknown read',
    'tail good',
    'tail good: done',
    'good read',
    'idle',
  ])
  expect(lines).toMatchObject([{ message: 'transcript search indexing failed', fields: { sessionId: 'bad' } }])
})
