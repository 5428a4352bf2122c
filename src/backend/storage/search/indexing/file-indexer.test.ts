/*
 * Checks when binding a conversation reaches the worker, using a stub worker that throws while
 * `fails` is set and otherwise records the ids it gets. The calls share one indexer and build on
 * each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import { createTranscriptIndexer, type FileIndexerOptions } from './file-indexer.ts'

test('a conversation is bound once, and again after it could not be', async () => {
  const bound: string[] = []
  let fails = true
  const { logger, lines } = createRecordingLogger()
  const indexer = createTranscriptIndexer({
    conversations: {} as FileIndexerOptions['conversations'],
    worker: {
      async run(_kind: string, { keys }: { keys: { platformSessionId: string }[] }) {
        if (fails) throw new Error('the worker ended')
        bound.push(...keys.map(({ platformSessionId }) => platformSessionId))
      },
    } as unknown as SearchWorker,
    reads: () =>
      ({
        isTombstoned: (sessionId: string): boolean => sessionId === 'deleted',
      }) as Partial<TranscriptIndexReads> as TranscriptIndexReads,
    database: { getSessionMetadata: () => undefined, listSearchTerminalSessions: () => [] },
    findLocator: () => undefined,
    tailedPath: () => undefined,
    logger,
  })
  const bind = (platformSessionId: string, newProcess = false, sessionId = 's') =>
    indexer.bind({ sessionId, adapterId: 'teller', platformSessionId, accountId: null }, { newProcess })

  await bind('one')
  expect(lines).toMatchObject([{ message: 'transcript search conversation not bound', fields: { sessionId: 's' } }])
  fails = false
  // The failed call removed its remembered key again, so the same conversation still counts as new
  // and is sent once more.
  await bind('one')
  // The key is already remembered, so a new process only drops the noted process end, and the
  // worker isn't called.
  await bind('one', true)
  await bind('two')
  // A tombstoned session returns before the worker is reached, so 'three' is never recorded.
  await bind('three', true, 'deleted')
  expect(bound).toEqual(['one', 'two'])
})
