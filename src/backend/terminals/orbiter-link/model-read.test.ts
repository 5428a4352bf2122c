/*
 * Drives the reader with a fake sender and hand-fed answers, so the list of sent requests shows
 * which reads shared an answer, waited or were never sent.
 */
import { expect, test, vi } from 'vitest'
import { OrbiterModelRead, type SentRead } from './model-read.ts'

/** Reads a number of rows. An answer with more rows also serves callers that want fewer. */
function rowReader() {
  let lastId = 0
  const send = vi.fn<(rows: number) => SentRead>(() => ({ id: (lastId += 1), connection: 'now', pump: 'pump' }))
  const shares = (inFlight: number, rows: number) => rows <= inFlight
  return { send, reads: new OrbiterModelRead({ send, shares, take: (text: string) => text }, 1000) }
}

test('readers share an answer that serves them all, and others wait their turn', async () => {
  const { send, reads } = rowReader()
  const answers = [reads.read(5), reads.read(3), reads.read(9)]
  reads.accept(1, 'an earlier connection', 'stale')
  reads.accept(1, 'now', 'five')
  // The read of 9 goes out only after the first answer has settled and its loop has resumed. An
  // answer with id 2 before that would find nothing in flight and be dropped.
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(2))
  reads.accept(2, 'now', 'nine')
  expect(await Promise.all(answers)).toEqual(['five', 'five', 'nine'])
  expect(send.mock.calls).toEqual([[5], [9]])
})

test('a read without an answer in time, or whose connection is gone, has no result', async () => {
  const { send, reads } = rowReader()
  expect(await reads.read(1, Date.now() + 10)).toBeUndefined()
  const abandoned = reads.read(1)
  reads.abandon('pump')
  expect(await abandoned).toBeUndefined()
  // A deadline in the past ends the read before sending, so the count below stays at 2.
  expect(await reads.read(1, Date.now() - 1)).toBeUndefined()
  expect(send).toHaveBeenCalledTimes(2)
})
