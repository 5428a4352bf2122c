/*
 * Drives the protocol state through its public calls against one fake terminal with id `t`, so
 * views, leases, input, size control and replays are tested together. Each test builds its own
 * state with `openProtocol`, attaches views with `open(...).serve()`, and passes the returned
 * binding to later calls as proof of the lease. Time is a number that the test moves by hand, and
 * the terminal answers at once or when the test releases a queued callback. The order of
 * statements matters within a test, because later expectations build on the sequence numbers,
 * clock and controlling view left by earlier ones.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalViewBinding } from '#common/terminal/views.ts'
import { createTerminalProtocolState } from './protocol-state.ts'
import type { TerminalGeometry } from './protocol-state.ts'
import type { ViewedTerminal } from './terminal.ts'

/** Opens a terminal that answers only when the test lets it, as one in an Orbiter does. */
function openProtocol() {
  // Leases last 1000 ms on this clock. It stands still until `pass` moves it, so expiry times can
  // be compared exactly.
  let now = 1000
  const answers: ((receipt: TerminalActionReceipt) => void)[] = []
  const geometry: TerminalGeometry[] = []
  const ready = vi.fn<(terminalId: string, ready: boolean) => void>()
  const terminal: ViewedTerminal & {
    incarnation: string
    supportsOrderedActions: boolean | undefined
    answersLater: boolean
    next: Partial<TerminalActionReceipt>
  } = {
    id: 't',
    incarnation: 'i1',
    cols: 80,
    rows: 24,
    exited: false,
    supportsOrderedActions: true,
    answersLater: false,
    next: {},
    // `next` is spread after the default status and before `seq`: a test can turn the answer into
    // a failure, but the receipt keeps the request's number.
    applyOrderedAction({ seq }, settle) {
      if (!terminal.answersLater) return { status: 'applied', ...terminal.next, seq }
      // Callbacks queue in the order of the requests, so a test settles the oldest with
      // `answers.shift()`.
      answers.push(settle!)
      return { status: 'pending', seq }
    },
  }
  const state = createTerminalProtocolState({
    getTerminal: (id) => (id === 't' ? terminal : undefined),
    onGeometryChanged: (changed) => void geometry.push(changed),
    setReadyControl: ready,
    leaseMs: 1000,
    now: () => now,
  })
  onTestFinished(() => state.dispose())
  state.registerTerminal(terminal)
  const context = (connectionId = 'c', principal = 'p') => ({ connectionId, principal })
  // Calls without arguments all mean view `v` of connection `c` and principal `p`, so a second
  // plain `open()` collides with the first.
  const open = (request: Partial<TerminalAttachRequest> = {}, ...who: string[]) =>
    state.openAttachView('t', { viewId: 'v', ...request }, context(...who))
  // The digest is the data itself. Reusing a number with other data therefore looks like a
  // different action, and with the same data like a retry.
  const action = ({ producerId, lease }: TerminalViewBinding, seq: number, data = 'x'): TerminalActionRequest => ({
    terminalId: 't',
    incarnation: 'i1',
    producerId,
    lease,
    seq,
    digest: data,
    action: { kind: 'input', data },
  })
  return { state, terminal, answers, geometry, ready, context, open, action, pass: (ms: number) => void (now += ms) }
}

test('a view is resumed with its lease, also after its connection closed, until the lease is over', () => {
  const { state, open, context, pass, terminal } = openProtocol()
  const { binding } = open().serve()
  expect(() => open()).toThrow('Terminal view resume token does not match')
  // Even the right token doesn't help another principal.
  expect(() => open({ resumeToken: binding.lease }, 'c', 'other')).toThrow('Terminal view id is already in use')
  expect(() => open({ viewId: '' })).toThrow('Terminal view id is required')
  expect(() => state.openAttachView('t', { viewId: 'w' }, { principal: 'p' })).toThrow('requires a connection')

  // Closing the connection parks the view instead of removing it: renewing fails for want of a
  // binding, but the lease can still be resumed.
  state.releaseConnection('c')
  expect(() => state.renewView(binding, context())).toThrow('Terminal view is not bound')
  // The clock stands at 1900, within the first lease. Serving the resumed view extends the lease
  // by 1000, hence `expiresAt` 2900, while lease and producer stay the same.
  pass(900)
  const resumed = open({ resumeToken: binding.lease }, 'c2')
  expect(resumed.serve().binding).toMatchObject({
    lease: binding.lease,
    producerId: binding.producerId,
    expiresAt: 2900,
  })
  expect(() => resumed.serve()).toThrow('Terminal view attach was already served')
  expect(() => state.renewView(binding, context())).toThrow('Terminal view belongs to another connection')

  state.releaseConnection('c2')
  // This reaches 2900, exactly the announced expiry, and the lease already counts as over.
  pass(1000)
  expect(() => state.renewView(binding, context('c2'))).toThrow('Terminal view lease is invalid or expired')
  const renewed = open({ resumeToken: binding.lease })
  // The process changes between the two steps of the attach. `serve` compares incarnations again,
  // so a view opened for the old process can't be bound to the new one.
  terminal.incarnation = 'i2'
  expect(() => renewed.serve()).toThrow('Terminal process has been replaced')
})

test('what is typed is applied once and in order, and nothing after a failure until the view goes on', () => {
  const { state, terminal, open, context, action } = openProtocol()
  const { binding } = open().serve()
  const apply = (seq: number, data?: string) => state.applyAction(action(binding, seq, data), context())
  const ask = (seq: number, data?: string) => state.reconcileAction(action(binding, seq, data), context())

  // The second call is a retry: it gets the remembered receipt.
  expect([apply(1), apply(1)]).toEqual([
    { status: 'applied', seq: 1 },
    { status: 'applied', seq: 1 },
  ])
  expect(apply(1, 'other')).toMatchObject({ code: 'sequence-conflict', expectedSeq: 2 })
  expect([apply(3), ask(3)]).toMatchObject([{ code: 'sequence-gap', expectedSeq: 2 }, { code: 'sequence-gap' }])
  terminal.next = { status: 'rejected', code: 'write-failed' }
  // A failed action uses up its number, so 3 is expected next, yet the producer accepts nothing
  // more until it is resumed at exactly that number.
  expect(apply(2)).toEqual({ status: 'rejected', seq: 2, code: 'write-failed', expectedSeq: 3 })
  terminal.next = {}
  expect([apply(3), ask(4)]).toMatchObject([{ code: 'producer-blocked' }, { code: 'producer-blocked' }])
  expect(ask(2)).toMatchObject({ code: 'write-failed' })
  expect(() => state.resumeProducer(binding, 2, context())).toThrow("Terminal input can't resume at 2; expected 3")
  state.resumeProducer(binding, 3, context())
  // These 597 actions push the early receipts out of the bounded history. Number 5 was applied,
  // but that can no longer be told, so the answer is `unknown` and not a rejection.
  for (let seq = 3; seq < 600; seq++) expect(apply(seq).status).toBe('applied')
  expect(ask(5)).toEqual({ status: 'unknown', seq: 5, code: 'history-expired', expectedSeq: 600 })

  // Neither a foreign lease nor a foreign caller learns anything, or types.
  const foreign = { ...action(binding, 600), lease: 'guess' }
  for (const answer of [state.applyAction(foreign, context()), state.reconcileAction(foreign, context())]) {
    expect(answer).toMatchObject({ status: 'unknown', code: 'lease-expired' })
  }
  expect(state.applyAction(action(binding, 600), context('c', 'other')).code).toBe('lease-expired')
  terminal.incarnation = 'i2'
  // Action 1 was applied, but by the former process. The incarnation is checked before the
  // history, so its receipt proves nothing any more.
  expect(ask(1)).toMatchObject({ status: 'unknown', code: 'proof-lost' })
})

test('an action that is answered later is settled, and blocks what follows when it failed', () => {
  const { state, terminal, answers, open, context, action } = openProtocol()
  const { binding } = open().serve()
  terminal.answersLater = true
  const settle = vi.fn<(receipt: TerminalActionReceipt) => void>()
  expect(state.applyAction(action(binding, 1), context(), settle).status).toBe('pending')
  expect(state.reconcileAction(action(binding, 1), context()).status).toBe('pending')
  // The late receipt passes through the producer before it reaches `settle`, which adds
  // `expectedSeq` and blocks action 2.
  answers[0]!({ status: 'unknown', seq: 1, code: 'proof-lost' })
  expect(settle).toHaveBeenCalledExactlyOnceWith({ status: 'unknown', seq: 1, code: 'proof-lost', expectedSeq: 2 })
  expect(state.applyAction(action(binding, 2), context()).code).toBe('producer-blocked')
})

test('one view sets the size; a view that took over and leaves gives control back', () => {
  const { state, terminal, answers, geometry, ready, open, context } = openProtocol()
  const first = open({ viewId: 'first', claim: { cols: 100, rows: 30 } }).serve()
  expect(first).toMatchObject({ claim: { status: 'applied', seq: 1 }, replay: { cols: 100, controlViewId: 'first' } })
  expect(ready).toHaveBeenLastCalledWith('t', true)

  const second = open({ viewId: 'second' }).serve()
  const claim = (cols: number, ifVacant = false) =>
    state.claimGeometry(second.binding, { cols, rows: 30, ifVacant }, context())
  // A claim with `ifVacant` yields to the view in control; without it, a claim takes over, as the
  // third view does below.
  expect(claim(90, true)).toEqual({ status: 'rejected', seq: 0, code: 'control-held' })
  expect(claim(19)).toEqual({ status: 'rejected', seq: 0, code: 'invalid-bounds' })

  const third = open({ viewId: 'third', claim: { cols: 60, rows: 20 } }, 'd')
  expect(geometry.at(-1)).toMatchObject({ cols: 60, controlViewId: 'third' })
  // The third view has changed the size before being served, so giving up must also restore the
  // first view's 100 by 30.
  third.abandon()
  expect(geometry.at(-1)).toMatchObject({ cols: 100, rows: 30, controlViewId: 'first' })

  // The same while the terminal has not answered yet.
  terminal.answersLater = true
  const fourth = open({ viewId: 'fourth', claim: { cols: 50, rows: 20 } }, 'd')
  // The claim is still pending, so handing back waits for its receipt. Settling it sends the
  // resize that restores the old size, which is the second answer released below.
  fourth.abandon()
  answers.shift()!({ status: 'applied', seq: 1 })
  answers.shift()!({ status: 'applied', seq: 2 })
  expect(terminal).toMatchObject({ cols: 100, rows: 30 })
  terminal.answersLater = false

  state.closeView(first.binding, context())
  // Nobody takes over when the controlling view closes: the size stays and `controlViewId` is
  // absent, so the conditional claim that failed before now succeeds.
  expect(geometry.at(-1)).toEqual({ terminalId: 't', incarnation: 'i1', cols: 100, rows: 30 })
  expect(ready).toHaveBeenLastCalledWith('t', false)
  expect(claim(90, true).status).toBe('applied')
  // `undefined` means that support isn't known yet. Claims are refused as with `false`, but the
  // capabilities tell the difference.
  terminal.supportsOrderedActions = undefined
  expect(claim(91).code).toBe('unsupported')
  expect(state.renewView(second.binding, context()).capabilities).toMatchObject({
    orderedActions: false,
    orderedActionsUnknown: true,
  })
})

test('a connection gets output while it shows the terminal and has caught up', () => {
  const { state, open, context } = openProtocol()
  for (let line = 0; line < 9; line++) state.recordOutput('t', `line ${line}\r\n`)
  const wants = () => state.wantsOutput('c', 't')
  const handshake = open({ acceptsTail: true })
  expect(wants()).toBe(false)
  // Nine lines of 8 bytes make 72, more than the 20 allowed, so the view gets a tail. Live output
  // stays paused until it attaches again from the cursor and nothing is left to fetch.
  const { binding, replay } = handshake.serve({ replayTailBytes: 20 })
  expect([replay.tail, wants()]).toEqual([true, false])
  const cursor = { epoch: replay.epoch, afterSeq: replay.throughSeq }
  const caughtUp = open({ acceptsTail: true, resumeToken: binding.lease, ...cursor }).serve({ replayTailBytes: 20 })
  expect([caughtUp.replay.data, wants()]).toEqual(['', true])
  state.setViewHidden(binding, true, context())
  expect(wants()).toBe(false)
  state.setViewHidden(binding, false, context())
  state.pauseConnection('c', true)
  expect(wants()).toBe(false)
})

test('what programs ask is answered by a view only while that gets the question', () => {
  const { state, open, ready } = openProtocol()
  const attach = (resumeToken?: string) => open({ ...(resumeToken && { resumeToken }), claim: { cols: 90, rows: 30 } })
  const { binding } = attach().serve()
  expect(ready).toHaveBeenLastCalledWith('t', true)
  state.setWindowHidden('c', true)
  expect(ready).toHaveBeenLastCalledWith('t', false)
  // Showing the window again isn't enough: its views missed output meanwhile, so they must attach
  // anew before they get output and count as ready.
  state.setWindowHidden('c', false)
  expect([state.wantsOutput('c', 't'), ready.mock.lastCall]).toEqual([false, ['t', false]])
  attach(binding.lease).serve()
  expect([state.wantsOutput('c', 't'), ready.mock.lastCall]).toEqual([true, ['t', true]])
})

test('a question that was left to a view is asked again when that never read it', () => {
  const { state, open } = openProtocol()
  // The claim puts this view in control while it is shown, so the pieces recorded next are marked
  // as its to answer.
  const { binding, replay } = open({ claim: { cols: 90, rows: 30 } }).serve()
  const read = state.recordOutput('t', 'a\x1b[5n')!
  state.recordOutput('t', 'b\x1b[6n\x1b[6n\x1b[c')
  state.recordOutput('t', 'c\x1b[')
  const cursor = { epoch: replay.epoch, afterSeq: read.throughSeq }
  const dataOf = (request: Partial<TerminalAttachRequest>, ...who: string[]) =>
    open(request, ...who).serve().replay.data
  // Another view gets the text without the questions, or programs would be answered twice.
  expect(dataOf({ viewId: 'other', ...cursor }, 'd')).toBe('bc\x1b[')
  // Without a cursor nothing shows which questions went unread, so none is repeated.
  expect(dataOf({ resumeToken: binding.lease })).toBe('abc\x1b[')
  // The cursor lies after the first piece, so its question counts as read. The rest is put before
  // the unfinished `\x1b[`, which later output must be able to complete.
  expect(dataOf({ resumeToken: binding.lease, ...cursor })).toBe('bc\x1b[6n\x1b[')
  // Nobody sees the window, so the back end answers.
  state.setWindowHidden('c', true)
  const answered = state.recordOutput('t', 'm\x1b[6n')!
  expect(dataOf({ resumeToken: binding.lease, epoch: replay.epoch, afterSeq: answered.fromSeq - 1 })).toBe('m')
})

test('a page that opens views without end is stopped', () => {
  const { open, pass } = openProtocol()
  for (let view = 0; view < 8; view++) open({ viewId: `v${view}` }).serve()
  expect(() => open({ viewId: 'v8' })).toThrow('Too many open views for this connection')
  // The eight leases run out, which makes room on the same connection.
  pass(1000)
  expect(open({ viewId: 'v8' }).serve().binding.viewId).toBe('v8')
  // Each of these views has its own connection, so the refusal that follows comes from the limit
  // per terminal.
  for (let view = 8; view < 64; view++) open({ viewId: `w${view}` }, `c${view}`).serve()
  expect(() => open({ viewId: 'x' }, 'd')).toThrow('Too many open views for this terminal')
})
