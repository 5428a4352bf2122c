/*
 * Runs a real worker over a temporary index and checks when a held read may be stored. Reading and
 * committing are separate steps here, so that a deletion can be sent between them. It covers a
 * first commit, a repeated one, one for a deleted session, and a request after closing.
 */
import { statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { readTestConversations, testWorkerFile } from '../testing/test-search.ts'
import { toTranscript, user } from '../testing/test-transcripts.ts'
import { createSearchWorker } from './worker-client.ts'

test('what was read is stored once, unless its session was deleted meanwhile', async () => {
  using folder = temporaryFolder()
  const appDatabasePath = join(folder.path, 'app.db')
  // The worker opens this database read-only, so it has to exist with its tables beforehand.
  openAppDatabase(appDatabasePath).close()
  const worker = createSearchWorker({
    file: testWorkerFile,
    data: { indexPath: join(folder.path, 'index.db'), appDatabasePath },
    logger: createRecordingLogger().logger,
  })
  const path = join(folder.path, 'transcript.jsonl')
  writeFileSync(path, toTranscript(Array.from({ length: 5000 }, (_, each) => user(`text ${each}`))))
  const { size } = statSync(path)
  // Declared after the folder and therefore disposed before it, also when an expectation fails.
  await using closing = new AsyncDisposableStack()
  const conversations = readTestConversations(createRecordingLogger().logger)
  closing.defer(() => conversations.close())

  // Reads the whole file for a session and answers a function that commits this read. Each call of
  // that function sends a commit with the same `readId`.
  const read = async (sessionId: string) => {
    const conversation = { adapterId: 'teller', conversationId: 'c', path }
    // Covers the file from its first byte to `size`, with no earlier state to compare with.
    const plan = { from: 0, size, headHash: null, toEnd: true, closesTrailingLine: true }
    const fields = { sessionId, conversation, ...plan, reader: conversations.connect() }
    const { outcome, readId } = await worker.query('file-read', fields)
    expect(outcome.kind).toBe('read')
    return () =>
      worker.run('file-commit', {
        sessionId,
        sourceId: 1,
        docs: { readId },
        patch: { path },
        mode: 'whole',
        from: null,
      })
  }
  // Only one query is sent, so its matches are the first element of the answer.
  const countAll = async () =>
    (await worker.query('session-matches', { queries: [{ fts: '"text"' }], sessionIds: null }))[0]

  const commit = await read('kept')
  // The first commit takes the read out of the registry, so the second finds nothing and answers
  // false instead of storing the messages again.
  expect([await commit(), await commit()]).toEqual([true, false])
  const commitDeleted = await read('deleted')
  // Not awaited on purpose: writes run in the order in which they were sent, so the deletion is in
  // place when the commit below looks for it.
  void worker.run('batch', { operations: [{ kind: 'tombstone', sessionIds: ['deleted'], at: 1 }] })
  expect(await commitDeleted()).toBe(false)
  expect(await countAll()).toEqual([['kept', 1]])

  await worker.close()
  // The client refuses this itself, without starting a new worker.
  await expect(countAll()).rejects.toThrow('closed')
})
