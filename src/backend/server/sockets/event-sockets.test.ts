/*
 * Starts a test server for each case, connects to it as pages would, and checks what each page
 * hears and when its socket ends. The helper listen records a socket's messages and confirms them;
 * the tests then emit events on the server's root or send messages as the page, and wait until the
 * record shows the result. The last cases write a raw HTTP upgrade instead, because they compare
 * the exact answer.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { CodedError, decodeErrorText } from '#common/server/coded-error.ts'
import { maxUnconfirmed, type PageMessage } from '#common/server/socket.ts'
import { isTerminalAttachRequest, type TerminalAttachResult } from '#common/terminal/views.ts'
import type { TerminalChannelService } from '#contract/desktop-channels/terminal-traffic.ts'
import { startTestServer } from '../testing/test-backend.ts'

interface Heard {
  type: string
  data?: Record<string, unknown>
}

/**
 * Left out of heard, so that lists can be compared exactly, but still counted in handled, because
 * the server counted their text as sent.
 */
const unpromptedEvents = new Set(['insights-changed'])

/** Uses a socket as a page does: stores the messages, and confirms them. */
function listen(socket: WebSocket, { confirms = true } = {}) {
  const heard: Heard[] = []
  // A running total of string lengths, the same measure that PageSocket adds up for what it sent,
  // so each confirmation reports the whole amount and not a difference.
  let handled = 0
  const tell = (message: PageMessage) => socket.send(JSON.stringify(message))
  socket.on('message', (content: Buffer) => {
    const text = content.toString()
    const message = JSON.parse(text) as Heard
    // Services announce things of their own a moment after the start.
    if (!unpromptedEvents.has(message.type)) heard.push(message)
    handled += text.length
    if (confirms) tell({ type: 'delivery.confirm', data: { handled } })
  })
  return {
    heard,
    tell,
    /** Resolves when the server has handled everything that was sent before. */
    roundTrip() {
      socket.ping()
      return once(socket, 'pong')
    },
    named: (type: string) => heard.filter((message) => message.type === type),
    get handled() {
      return handled
    },
    confirm: () => tell({ type: 'delivery.confirm', data: { handled } }),
  }
}

test('a page that stands still costs neither memory nor the others their time, and catches up afterwards', async () => {
  const { root, signIn } = await startTestServer()
  const [fastSocket, stalledSocket] = ['fast-page', 'still-page'].map((clientId) => signIn().openSocket({ clientId }))
  const [fast, stalled] = [listen(fastSocket!), listen(stalledSocket!, { confirms: false })]
  await Promise.all([once(fastSocket!, 'open'), once(stalledSocket!, 'open')])
  await vi.waitFor(() => expect(stalled.named('server.hello')).toHaveLength(1))
  stalledSocket!.pause()

  const data = 'x'.repeat(64 * 1024)
  const count = 800
  // Waiting for seq - 8 frames leaves at most nine on the way to the fast page: after seq 20 is
  // emitted, 21 were sent and at least 12 were heard. Altogether 800 frames of 65,536 characters
  // make 52,428,800.
  for (let seq = 0; seq < count; seq++) {
    root.events.emit('terminal-output', { terminalId: 't1', seq, data })
    // A terminal is read no faster than this.
    while (fast.named('terminal-output').length < seq - 8) await nextTurn()
  }
  // A page that is behind loses the first event and later gets its name in the gap, while the
  // second must arrive and so waits.
  root.events.emit('sync-status-changed', { repoPath: '/repo', branch: 'main' })
  root.events.emit('notice-dismissed', { noticeId: 'n1' })
  await vi.waitFor(() => expect(fast.named('notice-dismissed')).toHaveLength(1))
  expect(fast.named('terminal-output').map((message) => message.data?.seq)).toEqual([...Array(count).keys()])
  expect(fast.named('delivery.gap')).toEqual([])

  stalledSocket!.resume()
  // The server paused this page once maxUnconfirmed characters were unconfirmed. Confirming too
  // early could leave more than half of that open, and then sending would not resume.
  await vi.waitFor(() => expect(stalled.handled).toBeGreaterThanOrEqual(maxUnconfirmed))
  stalled.confirm()
  await vi.waitFor(() => expect(stalled.named('delivery.gap')).toHaveLength(1))
  // Of 50 MB it got what was on its way already, everything that cannot be read again, and word of the rest.
  expect(stalled.handled).toBeLessThan(maxUnconfirmed + 2 * data.length)
  // The back end's own work after its start may add events, and names to the gap.
  const ofThisTest = /^(terminal|notice-dismissed|delivery\.gap)/
  // The order comes from the resume: waiting messages go first, then a notice for each terminal
  // with withheld output, and the gap last.
  expect(stalled.heard.filter(({ type }) => ofThisTest.test(type)).slice(-3)).toEqual([
    { type: 'notice-dismissed', data: { noticeId: 'n1' } },
    { type: 'terminal.delivery.notice', data: { kind: 'output-withheld', terminalId: 't1' } },
    {
      type: 'delivery.gap',
      data: { all: false, events: expect.arrayContaining(['sync-status-changed']), sessionIds: [] },
    },
  ])
  root.events.emit('terminal-output', { terminalId: 't1', seq: count, data: 'live again' })
  await vi.waitFor(() => expect(stalled.named('terminal-output').at(-1)?.data).toMatchObject({ data: 'live again' }))
})

test('pages keep their sockets when the machine has slept, and lose them when they alone are silent', async () => {
  // Only the interval and the date are faked, since sockets and polling need real timers. This
  // must come before the server starts, or its check would run on the real clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { signIn } = await startTestServer()
  const [socket, silentSocket] = [signIn().openSocket(), signIn().openSocket()]
  const [page, silent] = [listen(socket), listen(silentSocket, { confirms: false })]
  await Promise.all([once(socket, 'open'), once(silentSocket, 'open')])
  const closed = once(silentSocket, 'close')
  // Moves the date eight hours on without firing the interval. The server counts unanswered checks
  // and not elapsed time, so this alone costs no page its socket.
  vi.setSystemTime(Date.now() + 8 * 60 * 60_000)
  for (let checks = 1; checks <= 4; checks++) {
    vi.advanceTimersByTime(20_000)
    // Vitest's own waiting would move the faked clock.
    await expect.poll(() => [page, silent].map(({ named }) => named('ping').length)).toEqual([checks, checks])
    // Makes sure that the confirmation of the ping has reset this page's count before the next
    // check raises it.
    await page.roundTrip()
  }
  // The silent page's count went from 1 to 4 in the loop. This fifth check raises it above the
  // limit of 4 and ends the socket, while the other page just gets another ping.
  vi.advanceTimersByTime(20_000)
  await closed
  await expect.poll(() => page.named('ping').length).toBe(5)
})

test('a page gets the events that it asked for and may see', async () => {
  const { root, signIn } = await startTestServer()
  // One page picks its session streams, one has the role client and picks nothing, and one opens
  // without a delivery generation and is expected to hear the greeting only.
  const pages = {
    owner: listen(signIn().openSocket({ clientId: 'owner-page', scopesSessionStreams: true })),
    device: listen(signIn('client').openSocket({ clientId: 'device-page' })),
    mute: listen(signIn().openSocket({ clientId: 'mute-page', deliveryGeneration: undefined })),
  }
  // What the back end finds out after its start is told to every page.
  const ofThisTest = ({ heard }: { heard: Heard[] }) =>
    heard.filter(({ type }) => type !== 'adapters-changed' && type !== 'ping')
  await vi.waitFor(() => {
    for (const page of Object.values(pages))
      expect(ofThisTest(page)).toEqual([
        { type: 'server.hello', data: { buildId: 'build-1', runId: expect.any(String) } },
      ])
  })
  pages.owner.tell({ type: 'session-stream.subscribe', data: { sessionIds: ['s1'] } })
  // Without this wait the update for s1 could be emitted before the server knows of the
  // subscription, and would be left out.
  await pages.owner.roundTrip()

  const frame = { epoch: 'e', seq: 1, at: null, update: { type: 'x' } as never }
  root.events.emit('session-update', { sessionId: 's1', ...frame })
  root.events.emit('session-update', { sessionId: 's2', ...frame })
  root.events.emit('adapter-sign-in-url', { url: 'https://example.com', flowId: 'f', adapterId: 'a', accountId: null })
  root.events.emit('browser-request', {
    requestId: 'r',
    callerId: 'c',
    sessionId: 's',
    taskId: null,
    tabId: null,
    operation: { kind: 'list' },
  })
  // Emitted last as a marker: a socket keeps the order, so once this has arrived, an earlier event
  // that is still missing was not sent.
  root.events.emit('settings-changed', [])
  await vi.waitFor(() => expect(pages.device.named('settings-changed')).toHaveLength(1))
  const typesOf = (page: { heard: Heard[] }) => ofThisTest(page).map(({ type }) => type)
  await vi.waitFor(() =>
    expect(typesOf(pages.owner)).toEqual(['server.hello', 'session-update', 'adapter-sign-in-url', 'settings-changed']),
  )
  expect(typesOf(pages.device)).toEqual(['server.hello', 'session-update', 'session-update', 'settings-changed'])
  expect(typesOf(pages.mute)).toEqual(['server.hello'])
})

test('revoking a session closes its sockets, and ending the server says so first', async () => {
  const { root, server, signIn } = await startTestServer()
  const [lost, kept] = [signIn(), signIn()]
  const [lostSocket, keptSocket] = [lost.openSocket(), kept.openSocket()]
  const page = listen(keptSocket)
  await Promise.all([once(lostSocket, 'open'), once(keptSocket, 'open')])
  const closed = once(lostSocket, 'close')
  // The change in the database closes nothing by itself. The event after it makes the server check
  // at once, and not only at the next 20-second check.
  root.db.revokeRemoteSession(lost.sessionId, new Date().toISOString())
  root.events.emit('tunnel-devices-changed', {})
  expect((await closed)[0]).toBe(1008)
  expect((await lost.request('/api/settings')).status).toBe(401)

  const ended = once(keptSocket, 'close')
  await server.close()
  await ended
  expect(page.named('server.shutdown')).toHaveLength(1)
})

test('a page types into a terminal over its socket, and what it typed is acknowledged in ranges', async () => {
  const released: string[] = []
  // Replaced by the sink once a view is attached, so that the test can play the terminal and send
  // output.
  let emit: (type: string, data: unknown) => boolean = () => false
  const terminalChannel: TerminalChannelService = {
    isAttachRequest: isTerminalAttachRequest,
    openViewAttach(terminalId, _request, _owner, ready) {
      if (terminalId !== 't1') throw new CodedError('terminal-unavailable', 'The terminal has ended.')
      ready()
    },
    attachView(_view, sink, attached) {
      emit = sink
      attached({ binding: {}, replay: { data: 'earlier' } } as TerminalAttachResult)
    },
    // Refuses the third action, so that the test sees an answer as well as plain acknowledgements.
    applyAction: async ({ seq }) =>
      seq === 3 ? { status: 'rejected', seq, code: 'sequence-gap' } : { status: 'applied', seq },
    setWindowHidden() {},
    releaseConnection: (id) => void released.push(id),
  }
  const { signIn } = await startTestServer({}, { terminalChannel })
  const signedIn = signIn()
  const socket = signedIn.openSocket()
  const page = listen(socket)
  await once(socket, 'open')

  const request = { viewId: 'v1' }
  page.tell({ type: 'terminal.attachView', data: { requestId: 'r1', terminalId: 't1', request } })
  page.tell({ type: 'terminal.attachView', data: { requestId: 'r2', terminalId: 't2', request } })
  await vi.waitFor(() => expect(page.named('terminal.attachView.result')).toHaveLength(2))
  const [attached, refused] = page.named('terminal.attachView.result').map(({ data }) => data)
  expect(attached).toMatchObject({ requestId: 'r1', generation: 1, attachment: { replay: { data: 'earlier' } } })
  expect(decodeErrorText(String(refused?.error))).toMatchObject({ code: 'terminal-unavailable' })
  emit('terminal-output-v2', { terminalId: 't1', data: 'now' })
  await vi.waitFor(() => expect(page.named('terminal-output-v2')).toHaveLength(1))

  const address = { terminalId: 't1', incarnation: 'i', producerId: 'p', digest: '', lease: '' }
  for (const seq of [1, 2, 3]) {
    const action = { ...address, seq, action: { kind: 'input', data: 'x' } } as const
    page.tell({ type: 'terminal.action', data: { action } })
  }
  // Actions 1 and 2 were applied and are joined into one range of producer, first and last number,
  // which travels with the answer to the refused action 3.
  await vi.waitFor(() => expect(page.named('terminal.action.answer').at(-1)).toMatchObject({ acks: [['p', 1, 2]] }))

  page.tell({ type: 'view.request', data: { requestId: 'q1', op: 'closeView', args: [{}] } })
  page.tell({ type: 'view.request', data: { requestId: 'q2', op: 'sendInput', args: ['t1', 'rm'] } })
  await vi.waitFor(() => expect(page.named('view.request.result')).toHaveLength(2))
  expect(
    page
      .named('view.request.result')
      .map(({ data }) => decodeErrorText(String(data?.error)).message)
      .toSorted(),
  ).toEqual(['Malformed terminal view request.', expect.stringContaining('view.terminalId')])
  socket.close()
  // The id joins the session and the page. It is released because this was the page's only socket.
  await vi.waitFor(() => expect(released).toEqual([`ws:${signedIn.sessionId}:test-page`]))
})

// TOKEN is replaced by the token of a session signed in for the case. A null status means that the
// connection ends without an answer and that no refusal is logged.
test.each([
  {
    name: 'another site’s page',
    path: '/ws?token=TOKEN',
    headers: ['Origin: http://evil.example'],
    status: '403 Forbidden',
  },
  { name: 'a page without a token', path: '/ws?token=secret.guess', headers: [], status: '401 Unauthorized' },
  { name: 'another path', path: '/other?token=TOKEN', headers: [], status: null },
])('$name opens no socket, and its token stays out of the log', async ({ path, headers, status }) => {
  const { server, signIn, lines } = await startTestServer()
  const { token } = signIn()
  const socket = connect(server.port, '127.0.0.1')
  const upgrade = [
    'Connection: Upgrade',
    'Upgrade: websocket',
    'Sec-WebSocket-Version: 13',
    'Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==',
  ]
  socket.write(
    [
      `GET ${path.replace('TOKEN', token)} HTTP/1.1`,
      `Host: 127.0.0.1:${server.port}`,
      ...upgrade,
      ...headers,
      '',
      '',
    ].join('\r\n'),
  )
  // Resolves only when the server has ended the connection, so one left open would fail the test
  // by its timeout.
  const answer = (await socket.toArray()).join('')
  expect(answer).toBe(status === null ? '' : `HTTP/1.1 ${status}\r\n\r\n`)
  const log = JSON.stringify(lines)
  expect(log.includes('socket refused')).toBe(status !== null)
  expect(log).not.toContain(token)
  expect(log).not.toContain('secret.guess')
})
