/*
 * Drives the reply correlator and the action tracker by hand: stub `send` callbacks take the place
 * of a socket, and the answers are passed straight to `receive`, `answered` and `acknowledged`.
 * Most promises go through `outcome`, so that a failure can be compared by its message like any
 * value. Time is faked, which lets the tests reach the timeouts without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import { createActionAckTracker, createReplyCorrelator } from './terminal-replies.ts'

// The timers must be faked before a test sends anything, since each request and each action sets
// its timeout at that moment.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const isText = (value: unknown) => typeof value === 'string'
/**
 * Handling the rejection here also keeps a promise that fails before the test awaits it from being
 * reported as unhandled.
 */
const outcome = (promise: Promise<unknown>) =>
  promise.then(
    (value) => value,
    (err: Error) => err.message,
  )

// `seen` is what `onValue` gets. The 5 is seen although its request is rejected, while an error
// keeps even a good value from being seen.
test.each([
  { name: 'a value', reply: { attachment: 'view' }, expected: 'view', seen: ['view'] },
  {
    name: 'a value that fails the check',
    reply: { attachment: 5 },
    expected: 'Terminal reply was invalid.',
    seen: [5],
  },
  { name: 'no value', reply: {}, expected: 'Terminal reply was invalid.', seen: [] },
  { name: 'an error, whatever else', reply: { attachment: 'view', error: 'gone' }, expected: 'gone', seen: [] },
])('a reply with $name settles its request', async ({ reply, expected, seen }) => {
  // Ids count from 1 in each new correlator, so the reply to '1' below belongs to the first
  // request and leaves the second waiting.
  const replies = createReplyCorrelator<string>()
  const ids: string[] = []
  const first = outcome(replies.request((id) => ids.push(id), isText, 'first'))
  const second = outcome(replies.request((id) => ids.push(id), isText, 'second'))
  const values: unknown[] = []
  replies.receive({ requestId: '1', ...reply }, (value, context) => values.push(value, context))
  expect([ids, await first, values]).toEqual([['1', '2'], expected, seen.flatMap((value) => [value, 'first'])])
  // Only the second request is still there to be interrupted, which shows that the reply did not
  // touch it.
  replies.rejectAll()
  expect(await second).toBe('Terminal connection interrupted. Delivery is unconfirmed.')
})

test('a coded error keeps its code, and an absent result is an answer', async () => {
  const replies = createReplyCorrelator('result')
  const refused = replies.request(
    () => {},
    (value): value is null => value === null,
  )
  replies.receive({ requestId: '1', error: encodeErrorText(new CodedError('lease-expired', 'Too late')) })
  await expect(refused).rejects.toMatchObject({ code: 'lease-expired', message: 'Too late' })
  const answered = replies.request(
    () => {},
    (value): value is null => value === null,
  )
  // The id is '2' because a failed request uses up its number too.
  replies.receive({ requestId: '2' })
  expect(await answered).toBeNull()
})

test('a reply that comes too late is still seen, by nobody in particular', async () => {
  const replies = createReplyCorrelator<string>()
  const late = outcome(replies.request(() => {}, isText, 'context'))
  // Twice the reply timeout of 30 seconds, so the request is gone, and its context with it, when
  // the reply comes.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await late).toMatch(/timed out\. Delivery is unconfirmed\.$/)
  const values: unknown[] = []
  replies.receive({ requestId: '1', attachment: 'view' }, (value, context) => values.push(value, context))
  expect(values).toEqual(['view', undefined])
})

test('what can not be sent fails at once, also when too much is on its way', async () => {
  const broken = () => {
    throw new Error('no socket')
  }
  const replies = createReplyCorrelator()
  const tracker = createActionAckTracker()
  // These two failures must give their places back: if they kept them, fewer than 512 calls would
  // be sent below.
  expect(await outcome(replies.request(broken, isText))).toBe('no socket')
  expect(await outcome(tracker.track({ producerId: 'p', seq: 0 }, broken))).toBe('no socket')
  let sent = 0
  const requests = Array.from({ length: 300 }, () => outcome(replies.request(() => sent++, isText)))
  const actions = Array.from({ length: 300 }, (_, seq) =>
    outcome(tracker.track({ producerId: 'p', seq }, () => sent++)),
  )
  // Each of the two holds 256 at most: 256 requests and 256 actions are sent, and the last 44 of
  // each 300 are refused unsent.
  expect(sent).toBe(512)
  for (const last of [requests.at(-1), actions.at(-1)]) {
    expect(await last).toBe('Terminal input queue is full. Delivery is unconfirmed.')
  }
})

test.each([
  { name: 'a range', ranges: [['p', 3, 5]], applied: [3, 4, 5] },
  { name: 'a range longer than all that waits', ranges: [['p', 3, 1e12]], applied: [3, 4, 5, 6] },
  { name: 'a range the wrong way round', ranges: [['p', 5, 3]], applied: [] },
  {
    name: 'ranges of several producers',
    ranges: [
      ['q', 1, 9],
      ['p', 6, 6],
    ],
    applied: [6],
  },
] as const)('$name acknowledges the actions in it', async ({ ranges, applied }) => {
  const tracker = createActionAckTracker()
  const settled: unknown[] = []
  for (const seq of [3, 4, 5, 6]) {
    void outcome(tracker.track({ producerId: 'p', seq }, () => {})).then((receipt) => settled.push(receipt))
  }
  // It shares seq 4 with an action of 'p', but no range names its producer, so it has to stay.
  const other = outcome(tracker.track({ producerId: 'other', seq: 4 }, () => {}))
  tracker.acknowledged(ranges.map(([producer, first, last]) => [producer, first, last]))
  // Moves no time; it lets the promise callbacks run that fill `settled`.
  await vi.advanceTimersByTimeAsync(0)
  expect(settled).toEqual(applied.map((seq) => ({ status: 'applied', seq })))
  tracker.rejectAll()
  expect(await other).toBe('Terminal connection interrupted. Delivery is unconfirmed.')
})

test('an action ends once: by its answer, by being sent again, or by time', async () => {
  const tracker = createActionAckTracker()
  const track = (seq: number) => outcome(tracker.track({ producerId: 'p', seq }, () => {}))
  const replaced = track(1)
  const current = track(1)
  expect(await replaced).toBe('Terminal action was sent again. Delivery is unconfirmed.')
  // A receipt that says `rejected` is still an answer: the promise resolves with it.
  const receipt = { status: 'rejected', seq: 1, code: 'lease-expired' }
  tracker.answered({ producerId: 'p', seq: 1, receipt })
  expect(await current).toEqual(receipt)

  const [failed, empty, silent] = [track(2), track(3), track(4)]
  // The first two name no action and change nothing; the third ends action 2 with its own text.
  for (const answer of [null, { producerId: 'p' }, { producerId: 'p', seq: 2, error: 'Terminal action failed.' }]) {
    tracker.answered(answer)
  }
  tracker.answered({ producerId: 'p', seq: 3 })
  // Actions 2 and 3 are settled by now, so only the silent action 4 runs into its timeout.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await Promise.all([failed, empty, silent])).toEqual([
    'Terminal action failed.',
    'Terminal acknowledgment was invalid.',
    'Terminal action acknowledgment timed out. Delivery is unconfirmed.',
  ])
})
