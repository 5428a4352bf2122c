/*
 * Drives the upkeep one step at a time against a fake worker and a plain object as the key/value
 * table. The tests look at the kinds of requests the worker got, and change the table, the count
 * of deletion batches and the idle flag between steps. `set-meta` writes into the same object, so
 * a step sees what an earlier one stored.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { TranscriptIndexReads } from '../index/index-reads.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import { createUpkeep } from './upkeep.ts'

/** Upkeep of an index that is what its key/value table says, with a worker that notes what it is asked. */
function createTestUpkeep(meta: Record<string, string>, { mergeDue = false } = {}) {
  const asked: string[] = []
  const state = { batches: 0, isIdle: true, duringPurge: () => {} }
  const answer = async (kind: string, fields: unknown) => {
    asked.push(kind)
    if (kind === 'purge-slice') state.duringPurge()
    if (kind === 'set-meta')
      Object.assign(meta, { [(fields as { key: string }).key]: (fields as { value: string }).value })
    // A purge slice thus reports that nothing remains, which leaves it to the batch count to
    // decide whether the purge is over.
    return kind === 'upkeep-due' ? { merge: mergeDue } : { remaining: false }
  }
  const upkeep = createUpkeep({
    worker: { run: answer, query: answer, settled: async () => {} } as unknown as SearchWorker,
    reads: () => ({ getMeta: (key: string) => meta[key] }) as TranscriptIndexReads,
    isIdle: () => state.isIdle,
    countDeletionBatches: () => state.batches,
    logger: createRecordingLogger().logger,
  })
  return { upkeep, asked, state }
}

test('nobody asks about a merge before enough was deleted, nor twice for the same deletions', async () => {
  const meta = { deletions: '1999' }
  const { upkeep, asked } = createTestUpkeep(meta)
  const questionsAfter = async (deletions: number) => {
    meta.deletions = String(deletions)
    expect(await upkeep.step()).toBe(false)
    return asked.length
  }
  // 1999 is one short of the 2000 at which a merge is considered. At 2000 the worker says no, and
  // that count is remembered, so only 2001 leads to a second question.
  expect(await questionsAfter(1999)).toBe(0)
  expect(await questionsAfter(2000)).toBe(1)
  expect(await questionsAfter(2000)).toBe(1)
  expect(await questionsAfter(2001)).toBe(2)
})

test('a merge that was begun goes on without a question', async () => {
  const { upkeep, asked } = createTestUpkeep({ merge_round: '1' })
  expect(await upkeep.step()).toBe(true)
  expect(asked).toEqual(['merge-slice'])
})

test('a purge is over when nothing is left and nobody deleted more meanwhile', async () => {
  const meta = { purge_pending: '1' }
  const { upkeep, state } = createTestUpkeep(meta)
  // The count is 0 before the slice and 1 after it, so the purge must stay pending.
  state.duringPurge = () => (state.batches += 1)
  expect(await upkeep.step()).toBe(true)
  expect(meta.purge_pending).toBe('1')
  state.duringPurge = () => {}
  expect(await upkeep.step()).toBe(true)
  expect(meta.purge_pending).toBe('0')
  state.isIdle = false
  expect(await upkeep.step()).toBe(false)
})
