/*
 * Drives the terminal channels from a page's side, with an in-memory desktop and a fake terminal
 * service in place of real ones. A page posts an attach, the fake keeps the `ready` callback, and
 * the test calls it when the view may be bound, so that it can reload or close the page in
 * between. Binding stores the sink, through which `emit` then plays the terminal's output. What
 * came of it is read from `page.heard`, `released` and `frames`.
 */
import { expect, test, vi } from 'vitest'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachResult } from '#common/terminal/views.ts'
import { unobservedInvokes } from './testing/unobserved.ts'
import { createTerminalIpc } from './terminal-ipc.ts'
import type { TerminalChannelService } from './terminal-traffic.ts'
import { createTestDesktop } from './testing/test-desktop.ts'

type Ready = (admission?: string) => void

/** Terminals that take any input. A view is ready when the test says so. */
function createDesktopTerminals({
  apply,
}: { apply?: (action: TerminalActionRequest) => Promise<TerminalActionReceipt> } = {}) {
  const desktop = createTestDesktop()
  const ready: Ready[] = []
  const released: string[] = []
  const frames: unknown[][] = []
  // Each binding replaces this with its own sink, so output goes to the view that was bound last.
  // Before the first binding nothing can be delivered, hence false.
  let emit: (type: string, data: unknown) => boolean = () => false
  const terminals: TerminalChannelService<string> = {
    isAttachRequest: (value): value is { viewId: string } =>
      typeof (value as { viewId?: unknown })?.viewId === 'string',
    openViewAttach(terminalId, _request, _owner, onReady) {
      if (terminalId === 'gone') throw new CodedError('E7', 'The terminal has ended.')
      ready.push(onReady)
    },
    attachView({ terminalId, owner, admission }, sink, attached) {
      // This fails in the binding, after `ready`, whereas `gone` fails while the view is opened.
      // The missing message makes the service's caller fall back to its own text.
      if (terminalId === 'unbindable') throw new Error()
      emit = sink
      const replay = { data: 'earlier' }
      attached({ terminalId, owner: owner.connectionId, admission, replay } as unknown as TerminalAttachResult)
    },
    applyAction: apply ?? (async ({ seq }) => ({ status: 'applied', seq })),
    setWindowHidden() {},
    releaseConnection: (id) => void released.push(id),
  }
  const invoke = { channels: desktop.channels, isRemote: desktop.isRemote, ...unobservedInvokes }
  const frameCounterOf = () => ({
    frameSent: (...frame: unknown[]) => void frames.push(frame),
    noticeSent: (kind: string) => void frames.push([kind]),
  })
  const ipc = createTerminalIpc({ terminals, invoke, frameCounterOf })
  // `emit` is wrapped because the variable is reassigned later. Returning its value here would
  // hand out the first function, which delivers nothing.
  return { ...desktop, ipc, ready, released, frames, emit: (type: string, data: unknown) => emit(type, data) }
}

const attach = (terminalId: unknown, requestId: unknown = 'r1', request: unknown = { viewId: 'v1' }) =>
  ['terminal.attachView', { requestId, terminalId, request }] as const

const input = (seq: number, data = 'x'): TerminalActionRequest => ({
  terminalId: 't1',
  incarnation: 'i1',
  producerId: 'p1',
  seq,
  digest: 'd',
  lease: 'l',
  action: { kind: 'input', data },
})

test('a page opens its channel, attaches and gets the output in order', async () => {
  const { openPage, ready, emit, frames } = createDesktopTerminals()
  const page = openPage()
  const generation = await page.invoke('terminal:open')
  page.post(...attach('t1'))
  expect(page.heard).toEqual([])
  ready[0]!('screen')
  // Without a `terminalId` this doesn't count as a frame that can be joined, so it is sent at once
  // and the page has heard it by the next line.
  emit('terminal-output-v2', { data: 'now' })
  const attachment = { terminalId: 't1', owner: 'window:1', admission: 'screen', replay: { data: 'earlier' } }
  expect(page.heard).toEqual([
    ['terminal:event', { type: 'terminal.attachView.result', data: { requestId: 'r1', generation, attachment } }],
    ['terminal:event', { type: 'terminal-output-v2', data: { data: 'now' } }],
  ])
  // The sizes are the lengths of the texts carried: 7 for `earlier` in the replay and 3 for `now`.
  expect(frames).toEqual([
    ['attachReply', 7],
    ['terminalSequenced', 3],
  ])
})

// These pages never open their channel, so answers come under their own name instead of inside
// `terminal:event`, and their generation is undefined, which `toEqual` ignores. An id of 129
// characters is one over the limit and gets no answer, since there is no usable id to answer to.
test.each([
  { name: 'a request id that is too long', message: attach('t1', 'x'.repeat(129)), expected: undefined },
  { name: 'a malformed request', message: attach('t1', 'r1', {}), expected: 'Malformed terminal view request.' },
  {
    name: 'a terminal that refuses',
    message: attach('gone'),
    expected: encodeErrorText(new CodedError('E7', 'The terminal has ended.')),
  },
  { name: 'a failure without a message', message: attach('unbindable'), expected: 'Terminal view binding failed.' },
  {
    name: 'a page of another computer',
    message: attach('t1'),
    remote: true,
    expected: "'terminal.attachView' is only for pages of this computer",
  },
])('$name is answered with $expected', ({ message, remote, expected }) => {
  const { openPage, ready } = createDesktopTerminals()
  const page = openPage({ remote })
  page.post(...message)
  // Of these cases only `unbindable` gets as far as a `ready` callback. The others are turned away
  // earlier, so the list is empty for them.
  ready[0]?.()
  expect(page.heard).toEqual(expected ? [['terminal.attachView.result', { requestId: 'r1', error: expected }]] : [])
})

test('an attach of a document that has gone is not bound', async () => {
  const { openPage, ready, released } = createDesktopTerminals()
  const page = openPage()
  await page.invoke('terminal:open')
  page.post(...attach('t1'))
  await page.invoke('terminal:open')
  expect(released).toEqual(['window:1'])
  // The second open gave the page a new generation, so the view asked for under the old one is
  // dropped. An admission has to be passed here, because the check for a document that has gone is
  // skipped without one.
  ready[0]!('screen')
  page.post(...attach('t1'))
  page.close()
  ready[1]!('screen')
  expect(page.heard).toEqual([])
  expect(released).toEqual(['window:1', 'window:1'])
})

test('actions of a window apply one at a time, and ranges acknowledge them', async () => {
  const running: number[] = []
  let most = 0
  const { openPage } = createDesktopTerminals({
    async apply({ seq }) {
      running.push(seq)
      most = Math.max(most, running.length)
      // Gives way while this action still counts as running. If turns overlapped, the next action
      // would start here and `most` would reach 2.
      await Promise.resolve()
      running.pop()
      if (seq === 9) throw new Error('No such terminal')
      return seq === 8 ? { status: 'rejected', seq, code: 'sequence-gap' } : { status: 'applied', seq }
    },
  })
  const page = openPage()
  // 5 to 7 are applied and share one range. 8 is rejected and 9 throws, so each gets an answer of
  // its own, after the range before it. 10 still runs, since a failed action doesn't end the
  // chain, and starts a new range.
  for (const seq of [5, 6, 7, 8, 9, 10]) page.post('terminal:action', input(seq))
  page.post('terminal:action', { ...input(11), seq: 'eleven' })
  const receipt = { status: 'rejected', seq: 8, code: 'sequence-gap' }
  await vi.waitFor(() =>
    expect(page.heard).toEqual([
      ['terminal.action.acks', [['p1', 5, 7]]],
      ['terminal.action.answer', { producerId: 'p1', seq: 8, receipt }],
      ['terminal.action.answer', { producerId: 'p1', seq: 9, error: 'No such terminal' }],
      ['terminal.action.acks', [['p1', 10, 10]]],
    ]),
  )
  expect(most).toBe(1)
})

test('a page of another computer types into no terminal of this one', async () => {
  const apply = vi.fn<(action: TerminalActionRequest) => Promise<TerminalActionReceipt>>()
  const { openPage } = createDesktopTerminals({ apply })
  const page = openPage({ remote: true })
  await expect(page.invoke('terminal:open')).rejects.toThrow('only for pages of this computer')
  page.post('terminal:action', input(1, 'rm -rf ~\n'))
  // An accepted action would start in a microtask queued by the post. Waiting for one lets it run
  // first; without this the check below would hold even if the action had been let through.
  await Promise.resolve()
  expect(apply).not.toHaveBeenCalled()
})

test('output is joined where it is whole, and comes before what it led to', () => {
  const { ipc, openPage } = createDesktopTerminals()
  const page = openPage()
  const view = { terminalId: 't1', incarnation: 'i', epoch: 'e' }
  const frame = (fromSeq: number, data: string) => ({ ...view, fromSeq, throughSeq: fromSeq, data })
  for (const [seq, data] of [
    [1, 'a'],
    [2, 'b'],
    [3, 'c'],
    [5, 'e'],
  ] as const)
    ipc.send(page, 'terminal-output-v2', frame(seq, data))
  // The first frame goes out at once and the other three wait. 3 follows 2, so these join as `bc`
  // through 3, while 5 leaves a gap after 3 and stays separate. The reset then pushes out what
  // waits before it is sent itself.
  expect(page.heard.length).toBe(1)
  ipc.send(page, 'session-reset', {})
  expect(page.heard).toEqual([
    ['terminal-output-v2', frame(1, 'a')],
    ['terminal-output-v2', { ...frame(2, 'bc'), throughSeq: 3 }],
    ['terminal-output-v2', frame(5, 'e')],
    ['session-reset', {}],
  ])
})

test('a page that stands still gets no more output than it can read, and is told to fetch the rest', async () => {
  const { openPage, ready, emit } = createDesktopTerminals()
  const page = openPage()
  await page.invoke('terminal:open')
  page.post(...attach('t1'))
  ready[0]!()
  page.heard.length = 0
  const frame = (data: string) => ['terminal-output-v2', { terminalId: 't1', data }] as const
  // This is above the limit of 2 MiB. The first refused frame marks the terminal as withheld and
  // sends the notice; the second finds the mark and sends nothing more. The mark outlasts the
  // backlog, so a page that has caught up still gets no output with a hole in it.
  page.unreadUnits = 3 * 1024 * 1024
  for (const data of ['lost', 'too']) expect(emit(...frame(data))).toBe(false)
  page.unreadUnits = 0
  expect(emit(...frame('no use without what came before'))).toBe(false)
  const notice = { type: 'terminal.delivery.notice', data: { kind: 'output-withheld', terminalId: 't1' } }
  expect(page.heard).toEqual([['terminal:event', notice]])
  // The successful answer to a new attach lifts the mark, since its replay brings the page up to
  // date.
  page.post(...attach('t1'))
  ready[1]!()
  expect(emit(...frame('next'))).toBe(true)
})

test('events reach windows that are there', () => {
  const { ipc, openPage, frames } = createDesktopTerminals()
  const page = openPage()
  expect(ipc.send(page, 'terminal.delivery.notice', { kind: 'held' })).toBe(true)
  page.close()
  expect(ipc.send(page, 'terminals-changed', {})).toBe(false)
  expect(page.heard).toEqual([['terminal.delivery.notice', { kind: 'held' }]])
  expect(frames).toEqual([['notice', 0], ['held']])
})
