/*
 * Checks how a caller can stop waiting for a promise, through an abort, a time limit or an abort
 * shared by several members, and which error it then gets. A wait that must end early is given a
 * promise that never settles, so only the signal or timer under test can end it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { AbortAggregate } from './abort-aggregate.ts'
import { cancellable } from './cancellable.ts'
import { CancellationError, isCancellation, rejectOnAbort, waitWithTimeout, withTimeout } from './cancellation.ts'

// Fake timers must not outlive their test: the 1 ms limit further down needs the real clock.
afterEach(() => void vi.useRealTimers())

const never = new Promise<never>(() => {})

test.each([
  [undefined, 'Operation cancelled'],
  [new Error('socket closed'), 'Operation cancelled; socket closed'],
  [new Error('Operation cancelled; by hand'), 'Operation cancelled; by hand'],
])('a cancellation of %s reads "%s"', (original, message) => {
  expect(new CancellationError(original).message).toBe(message)
})

test('a cancellation is known by its brand or its name', () => {
  const named = Object.assign(new Error(), { name: 'CancellationError' })
  // The third is a `DOMException` named `AbortError`; the bare string fails because only an
  // `Error` can match.
  const errors = [new CancellationError(), named, AbortSignal.abort().reason, new TypeError(), 'CancellationError']
  expect(errors.map(isCancellation)).toEqual([true, true, true, false, false])
})

test('a time limit fails the wait and aborts the work with the same error', async () => {
  vi.useFakeTimers()
  const controller = new AbortController()
  // Caught before the clock moves, so the rejection is handled at once and can be compared as a
  // value.
  const failure = withTimeout(never, 2500, controller).catch((err: unknown) => err)
  const gentle = waitWithTimeout(never, 2500)
  vi.advanceTimersByTime(2500)
  expect(await failure).toMatchObject({ reason: 'timeout', message: 'Operation cancelled; Timed out after 2500ms' })
  expect(controller.signal.reason).toBe(await failure)
  expect(await gentle).toBeUndefined()
})

test('an abort ends the wait, and any failure arrives as an error', async () => {
  await expect(rejectOnAbort(never, AbortSignal.abort())).rejects.toThrow(CancellationError)
  const thrown: unknown = 'plain'
  const failing = Promise.try(() => {
    throw thrown
  })
  await expect(rejectOnAbort(failing, new AbortController().signal)).rejects.toEqual(new Error('plain'))
})

test('shared work is aborted only when its last member has given up', () => {
  const aggregate = new AbortAggregate()
  const [first, second] = [new AbortController(), new AbortController()]
  aggregate.add(first.signal)
  aggregate.add(second.signal)
  // A member without a signal can't abort, so it holds the work open until its release is called.
  const release = aggregate.add()
  first.abort()
  second.abort()
  expect(aggregate.signal.aborted).toBe(false)
  release()
  expect(aggregate.signal.aborted).toBe(true)
})

test('a cancellable wait says why it ended, or leaves that to its handler', async () => {
  expect(cancellable(never)).toBe(never)
  await expect(cancellable(never, undefined, AbortSignal.abort())).rejects.toThrow('CANCELLED')
  await expect(cancellable(never, 1)).rejects.toThrow('TIMED OUT')
  await expect(cancellable(never, AbortSignal.abort(), undefined, { cancelMessage: 'late' })).rejects.toThrow('late')
  const onDidCancel = vi.fn<() => void>()
  // Both signals have aborted, but the first cancel stops the listening, so the second is skipped.
  // The handler settles nothing, which leaves the promise's own 1 to stand.
  expect(await cancellable(Promise.resolve(1), AbortSignal.abort(), AbortSignal.abort(), { onDidCancel })).toBe(1)
  expect(onDidCancel).toHaveBeenCalledOnce()
})
