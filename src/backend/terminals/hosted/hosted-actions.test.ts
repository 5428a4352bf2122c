/*
 * Exercises `HostedActions` against a fake connection that merely records the frames it is given.
 * Each test plays the Orbiter itself: it queues input or sizes, looks at what was sent, and
 * answers frames one by one in the order of sending. Receipts that arrive later are collected for
 * each view, while the immediate ones are the return values of `act`. Small limits make queues
 * fill up or time out after a few actions.
 */
import { expect, test } from 'vitest'
import type { OrderedPtyAction, PtyActionResult } from '#common/orbiter/frames.ts'
import type { TerminalAction, TerminalActionReceipt } from '#common/terminal/actions.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { HostedActions, hostedActionLimits } from './hosted-actions.ts'
import type { HostedTerminal, HostedTerminalCallbacks } from './hosted-terminal.ts'

/** Actions of a terminal whose Orbiter answers only when it is told to. */
function prepare({
  cols = 80,
  rows = 24,
  limits = {},
}: Partial<typeof size> & { limits?: Partial<typeof hostedActionLimits> } = {}) {
  // Holds the frames without an answer. `answer` takes the oldest one out, so `sentActions` shows
  // what is still open, not everything that was ever sent.
  const sent: OrderedPtyAction[] = []
  const settled: number[] = []
  const noted: string[] = []
  const sizes: string[] = []
  const { logger, lines } = createRecordingLogger()
  const connection = {
    supportsOrderedPtyActions: true,
    sendOrderedPtyAction: (frame: OrderedPtyAction) => void sent.push(frame),
  } as unknown as OrbiterConnection
  const terminal: HostedTerminal & { connection: OrbiterConnection | undefined } = {
    id: 't',
    incarnation: 'i',
    cols,
    rows,
    lastActiveAt: '',
    closing: false,
    agentGone: false,
    viewAttached: true,
    connection,
    callbacks: { onResized: (_id, ...changed) => void sizes.push(changed.join('x')) } as HostedTerminalCallbacks,
    logger,
    write: () => {},
    saveRecovery: () => true,
  }
  const actions = new HostedActions(terminal, {
    // A fixed number, found again as `seenOutputSeq` in the frames.
    lastOutputSeq: () => 7,
    recorder: { beforeInput: (text) => void noted.push(text), inputSettled: (bytes) => void settled.push(bytes) },
    repaintsOnResize: () => true,
    limits,
  })
  // Set by hand, since no test starts with `resume`. Otherwise input would take the path for an
  // Orbiter without ordered actions, which this connection has no methods for.
  actions.orderedActionsSupported = true
  // The default is evaluated at each call and removes the oldest frame. Fields of `result` come
  // last and so override `applied`.
  const answer = (result: Partial<PtyActionResult> = {}, frame = sent.shift()!) =>
    actions.acceptOrderedActionResult({ producerId: frame.producerId, seq: frame.seq, status: 'applied', ...result })
  const views: Record<string, TerminalActionReceipt[]> = {}
  return {
    actions,
    terminal,
    connection,
    sent,
    settled,
    noted,
    sizes,
    lines,
    answer,
    views,
    sentActions: () =>
      sent.map(({ action }) => (action.kind === 'input' ? atob(action.b64) : `${action.cols}x${action.rows}`)),
    // The input names its origin: view `a` with number 1 types "a1". The digest is just the
    // number, so `ask` with the same number matches unless a test changes it.
    act: (producerId: string, seq: number, action: TerminalAction = { kind: 'input', data: `${producerId}${seq}` }) => {
      const request = { terminalId: 't', incarnation: 'i', producerId, seq, digest: `${seq}`, lease: '', action }
      return actions.applyOrderedAction(request, (receipt) => void (views[producerId] ??= []).push(receipt))
    },
    ask: (producerId: string, seq: number, changed = {}) =>
      actions.reconcileOrderedAction({
        terminalId: 't',
        incarnation: 'i',
        producerId,
        seq,
        digest: `${seq}`,
        lease: '',
        action: { kind: 'input', data: '' },
        ...changed,
      }),
  }
}
/**
 * Serves only as a type for the parameters of `prepare`, which has its own defaults.
 */
const size = { cols: 80, rows: 24 }

test('while keys are held, what Orvane types goes first, and the recorder hears of both in that order', () => {
  const { actions, act, sentActions, noted } = prepare()
  act('a', 1)
  // Two holds overlap. Letting go of the first leaves the count at 1, so "a2", "b1" and "c" still
  // wait while the "\r" goes out.
  const letKeysThrough = [actions.holdKeys(), actions.holdKeys()]
  act('a', 2)
  actions.write('Prompt')
  act('b', 1)
  actions.typeKeys('c')
  letKeysThrough[0]!()
  actions.write('\r')
  expect(sentActions()).toEqual(['a1', 'Prompt', '\r'])
  letKeysThrough[1]!()
  expect(sentActions()).toEqual(['a1', 'Prompt', '\r', 'a2', 'b1', 'c'])
  // The recorder must hear of held keys when they are let through, not when they were typed;
  // otherwise "a2" would stand before "Prompt".
  expect(noted).toEqual(sentActions())
})

test('only the newest of several sizes is sent, and none that the terminal has', () => {
  const { actions, sentActions, answer, sizes } = prepare({ limits: { inFlight: 1 } })
  // The terminal has this size already and no resize is under way, so nothing is queued.
  actions.resize(80, 24)
  expect(sentActions()).toEqual([])
  actions.write('a')
  // With one frame allowed in flight, the "a" keeps sizes waiting. 90x30, after rounding down, is
  // replaced by 100x40, and 10 columns are out of bounds and change nothing.
  actions.resize(90.7, 30.2)
  actions.resize(100, 40)
  actions.resize(10, 40)
  answer()
  expect(sentActions()).toEqual(['100x40'])
  answer()
  expect(sizes).toEqual(['100x40'])
})

test('input that finds no room is dropped whole, and what comes after it is sent', () => {
  // "too long" has 8 bytes and exceeds the limit of 5; "short" has exactly 5 and fits.
  const { actions, sentActions, settled, answer, lines } = prepare({ limits: { ownInputBytes: 5 } })
  actions.write('too long')
  actions.write('short')
  expect(sentActions()).toEqual(['short'])
  expect(lines).toMatchObject([
    { message: 'dropping terminal input the orbiter has no room for', fields: { bytes: 8 } },
  ])
  answer({ inputBytes: 5 })
  // Nobody may take the input line for complete.
  expect(settled).toEqual([])
})

test('what a view typed behind something that failed comes back, and everything else goes on', () => {
  // Two frames may be in flight, so "a1" and "b1" are sent, while "a2" and "own" wait.
  const { actions, act, answer, sent, sentActions, views } = prepare({ limits: { inFlight: 2 } })
  expect(act('a', 1)).toEqual({ status: 'pending', seq: 1 })
  act('b', 1)
  act('a', 2)
  actions.write('own')
  // Read before the answer, because the rejection makes `HostedActions` start a new producer.
  const [{ producerId }] = sent as [OrderedPtyAction]
  answer({ status: 'rejected', code: 'write-failed' })
  expect(views.a).toEqual([
    { status: 'rejected', seq: 1, code: 'write-failed' },
    { status: 'rejected', seq: 2, code: 'producer-blocked' },
  ])
  // This answers "b1", which still bears the old producer's id and is matched by it all the same.
  answer({ serverOrder: 9 })
  expect(views.b).toEqual([{ status: 'applied', seq: 1, serverOrder: 9 }])
  expect(sentActions()).toEqual(['own'])
  // Numbering starts again at 1 under the new producer, and "own" is its first frame.
  expect(sent[0]).toMatchObject({ seq: 1, seenOutputSeq: 7 })
  expect(sent[0]!.producerId).not.toBe(producerId)
})

test('after a reconnect the same frames go out again, and only once it is told what became of them', () => {
  const { actions, terminal, connection, act, answer, ask, sent, views } = prepare()
  act('a', 1)
  act('a', 2)
  const frames = sent.splice(0)
  terminal.connection = undefined
  // Ordered actions still count as supported while the connection is gone, so this input waits in
  // the queue and follows the two resent frames.
  actions.write('later')
  actions.resume((terminal.connection = connection))
  expect(sent.slice(0, 2)).toEqual(frames)
  expect(sent).toHaveLength(3)
  // For a frame that was sent twice, this rejection doesn't prove that the first sending failed,
  // so the view gets `unknown`. "a2" is in flight rather than queued, so it stays pending.
  answer({ status: 'rejected', code: 'sequence-gap', expectedSeq: 1 })
  // The Orbiter has forgotten whether it arrived the first time.
  expect(views.a).toEqual([{ status: 'unknown', seq: 1, code: 'proof-lost' }])
  expect([ask('a', 1), ask('a', 2), ask('a', 3)]).toEqual([
    { status: 'unknown', seq: 1, code: 'proof-lost' },
    { status: 'pending', seq: 2 },
    { status: 'unknown', seq: 3, code: 'proof-lost' },
  ])
  expect(ask('a', 2, { digest: 'other' })).toMatchObject({ status: 'rejected', code: 'sequence-conflict' })
  expect(ask('a', 2, { incarnation: 'other' })).toMatchObject({ status: 'rejected', code: 'session-mismatch' })

  // An Orbiter without ordered actions can't confirm "a2" any more, so its outcome becomes unknown
  // and later questions are turned down.
  const old = { supportsOrderedPtyActions: false } as OrbiterConnection
  actions.resume((terminal.connection = old))
  expect(views.a!.at(-1)).toEqual({ status: 'unknown', seq: 2, code: 'proof-lost' })
  expect(ask('a', 2)).toMatchObject({ status: 'rejected', code: 'unsupported' })
})

test('actions of views wait for an Orbiter that is out of reach, but neither for long nor in any number', async () => {
  const { terminal, act, sent, views } = prepare({ limits: { holdMs: 20, heldActions: 2, heldBytes: 9 } })
  terminal.connection = undefined
  // 10 bytes exceed the 9 allowed. The refused action is forgotten, so number 1 can be used again
  // on the next line.
  expect(act('a', 1, { kind: 'input', data: 'x'.repeat(10) })).toMatchObject({ code: 'queue-full' })
  expect(act('a', 1)).toMatchObject({ status: 'pending' })
  expect(act('b', 1)).toMatchObject({ status: 'pending' })
  // Bytes would suffice, 2 for each action, but two actions are held already.
  expect(act('b', 2)).toMatchObject({ status: 'rejected', code: 'queue-full' })
  await expect.poll(() => views.b).toEqual([{ status: 'rejected', seq: 1, code: 'terminal-unavailable' }])
  // View `a` has one receipt, from its own expiry; the earlier refusal was returned directly and
  // never reached `views`.
  expect([views.a?.length, sent]).toEqual([1, []])
})

// A nudge takes one row away, except at 4 rows, where 3 would be below the minimum and one is
// added instead.
test.each([
  { rows: 24, shrunk: 23 },
  { rows: 4, shrunk: 5 },
  { rows: 1000, shrunk: 999 },
])('a program with $rows rows is nudged with $shrunk', ({ rows, shrunk }) => {
  const { actions, answer, sentActions } = prepare({ rows })
  actions.startRepaintNudge()
  // Neither this second start nor the resize to the size that the nudge ends with may send
  // anything more.
  actions.startRepaintNudge()
  actions.resize(80, rows)
  expect(sentActions()).toEqual([`80x${shrunk}`])
  answer()
  expect(sentActions()).toEqual([`80x${rows}`])
  answer()
  expect(actions.isNudging).toBe(false)
})

test('a size that somebody wants meanwhile outlasts a nudge', () => {
  const { actions, act, answer, terminal, sent } = prepare()
  actions.startRepaintNudge()
  act('a', 1, { kind: 'resize', cols: 100, rows: 40 })
  // The overridden nudge has its first frame, 80x23, in flight. Its answer must not bring back 24
  // rows, and the 100x40 behind it has the last word.
  while (sent.length > 0) answer()
  expect([terminal.cols, terminal.rows, actions.isNudging]).toEqual([100, 40, false])
})

test('a recorder hears when no typed input is on its way any more', () => {
  const { actions, act, answer, settled } = prepare()
  actions.write('ab')
  act('a', 1)
  actions.resize(100, 40)
  answer({ inputBytes: 2 })
  expect(settled).toEqual([])
  // Both inputs of 2 bytes are confirmed now. The resize is still without an answer, but only
  // input counts for the recorder.
  answer({ inputBytes: 4 })
  expect(settled).toEqual([4])
})
