/*
 * Checks which values the parser accepts as messages of the search worker, and how the registry of
 * held reads hands over and drops its messages.
 */
import { expect, test } from 'vitest'
import { createHeldReadRegistry } from './held-reads.ts'
import { parseSearchWorkerMessage } from './protocol.ts'

test.each([
  [{ type: 'ready' }, true],
  [{ type: 'open-failed', message: 'no such tokenizer' }, true],
  [{ type: 'log', level: 'warn', message: 'text', data: { err: 1 } }, true],
  [{ type: 'log', level: 'loud', message: 'text' }, false],
  [{ type: 'log', level: 'warn', message: 'text', data: [1] }, false],
  [{ type: 'read-progress', id: '1' }, false],
  [{ type: 'reply', id: 1, ok: true, value: undefined }, true],
  [{ type: 'reply', id: 1, ok: false }, false],
  [{ type: 'other' }, false],
  [null, false],
])('%j is a message of the worker: %s', (value, isMessage) => {
  // An accepted message comes back with equal content; anything else becomes null instead of an
  // error.
  expect(parseSearchWorkerMessage(value)).toEqual(isMessage ? value : null)
})

test('a session holds one read, which is handed over once and to that session alone', () => {
  const reads = createHeldReadRegistry()
  const docs = [{ role: 'user', ordinal: 0, rowId: null, at: null, body: 'text' } as const]
  reads.hold(1, 'a', [])
  // Replaces read 1, since both belong to session `a`, so taking read 1 finds nothing below.
  reads.hold(2, 'a', docs)
  reads.hold(3, 'b', docs)
  expect(reads.take(1, 'a')).toBeUndefined()
  // A wrong session doesn't use up the read: `a` still gets it on the next line.
  expect(reads.take(2, 'b')).toBeUndefined()
  expect(reads.take(2, 'a')).toBe(docs)
  expect(reads.take(2, 'a')).toBeUndefined()
  // Releasing needs only the read id, and the registry finds session `b` by it.
  reads.release(3)
  expect(reads.take(3, 'b')).toBeUndefined()
})
