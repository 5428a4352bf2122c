/*
 * Runs the client in browser windows against real test servers and checks what it does when lines
 * break, fall silent or bring refusals. The page is built once for all tests; each test of served
 * pages then starts its own server with a TCP line in front of it, and its windows load and call
 * through that line. Handlers run in the test process, where counters and promises can be read
 * directly, while functions given to evaluate run in the window and exchange only serialisable
 * values. What must outlive one evaluate call is therefore kept on the window's global object.
 */
import { fileURLToPath } from 'node:url'
import { createServer, connect, type AddressInfo, type Socket } from 'node:net'
import type { Page, Route } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import type { TerminalAction } from '#common/terminal/actions.ts'
import { isTerminalAttachRequest, type TerminalAttachResult } from '#common/terminal/views.ts'
import type { TerminalChannelService } from '#contract/desktop-channels/terminal-traffic.ts'
import type { RequestHandlers } from '#contract/requests/calls.ts'
import { unobservedPages } from '#contract/desktop-channels/testing/unobserved.ts'
import { connectDesktopPages } from '#backend/server/desktop-pages.ts'
import { openTestBackend, startTestServer } from '#backend/server/testing/test-backend.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { createTestShell, evaluate } from '#platform/chromium/testing/test-shell.ts'
import { startBrowser, type TestBrowser } from '#test/kit/browser.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { build, type Rollup } from 'vite'
import type { HttpTransport } from './http-transport.ts'
import type { Foundation } from './testing/test-page.ts'

// Real back ends, and real windows. Functions that are handed to a window run there.

declare const foundation: Foundation
declare global {
  var client: HttpTransport
}

let pageHtml: string
let browser: TestBrowser

beforeAll(async () => {
  const entry = fileURLToPath(new URL('testing/test-page.ts', import.meta.url))
  const lib = { entry, formats: ['es' as const], fileName: 'page' }
  // A library build of Vite leaves process.env.NODE_ENV in the code, and a browser has no process,
  // so the value is put in here. Nothing is written to disk; the code is taken from the result.
  const outputs = await build({
    configFile: false,
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { lib, write: false, minify: false },
  })
  // A library build returns one output for each format. There is a single format here, so the
  // first output is the only one, and its first chunk is the entry.
  const { code } = (outputs as Rollup.RollupOutput[])[0]!.output[0]
  // An HTML parser ends the script element at the first closing tag, even inside a string of the
  // code. The added backslash hides the tag from it and leaves the JavaScript string the same.
  pageHtml = `<!doctype html><script type="module">${code.replaceAll('</script', '<\\/script')}</script>`
  browser = await startBrowser()
})
afterAll(() => browser[Symbol.asyncDispose]())

/** Handlers of these names replace the back end's own. */
async function startServedPages(
  handlers: Record<string, (...args: never[]) => unknown> = {},
  services?: Parameters<typeof startTestServer>[1],
) {
  const server = await startTestServer({ 'index.html': pageHtml }, services)
  for (const [name, handler] of Object.entries(handlers)) {
    // 'git.commit' becomes the group 'git' and the method 'commit'. The replacement is written
    // into the handlers of the server that already runs, before a window exists that could call
    // the old one.
    const [group, method] = name.split('.') as [keyof RequestHandlers, string]
    Object.assign(server.root.handlers[group], { [method]: handler })
  }
  // Pages are opened at the origin of the line and not at the port of the server, so a cut hits
  // everything that the windows send, plain requests and sockets alike.
  const line = await startLine(server.server.port)
  // The page carries its script in itself, which those of users may not.
  const context = await browser.newContext({ bypassCSP: true })
  onTestFinished(() => context.close())
  const open = async (address = '/'): Promise<Page> => {
    const page = await context.newPage()
    await page.goto(line.origin + address)
    await page.waitForFunction(() => 'foundation' in globalThis)
    return page
  }
  /** A window with a client that is connected. */
  const openClient = async (token = server.signIn().token): Promise<Page> => {
    const page = await open()
    // This returns once the client is made and does not wait for its state. Tests that need more
    // first await a call, or the state, themselves.
    await page.evaluate((given) => {
      globalThis.client = foundation.createHttpTransport({ token: given })
    }, token)
    return page
  }
  return { ...server, line, open, openClient }
}

/** A line to the server that can be cut, or fall silent for all who hold it. */
async function startLine(port: number) {
  // Holds both ends of each connection, the one to the window and the one to the server, so that
  // cutting or silencing leaves neither half working.
  const sockets = new Set<Socket>()
  const server = createServer((near) => {
    const far = connect(port, '127.0.0.1')
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(socket)
      // An error event without a listener would be thrown in the test process. Nothing more is
      // needed here, since a close event follows, and the clean-up hangs on that.
      socket.on('error', () => {})
      socket.on('close', () => {
        sockets.delete(socket)
        other.destroy()
      })
      socket.pipe(other)
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Only the connections of this moment are destroyed. The server goes on listening, so a window
  // can dial again at once.
  const cut = () => sockets.forEach((socket) => socket.destroy())
  // Bytes stop flowing but both connections stay open, so neither side gets a close event.
  // Connections made afterwards are piped as usual.
  const fallSilent = () => sockets.forEach((socket) => socket.unpipe())
  onTestFinished(() => {
    // Closing only refuses newcomers and leaves open connections alone, so those are cut as well.
    server.close()
    cut()
  })
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, cut, fallSilent }
}

const waitMs = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test('two windows never make more background calls at a time than one may, and those that wait keep nobody waiting', async () => {
  let running = 0
  let most = 0
  const { openClient } = await startServedPages({
    async 'agent.listDiscoveredSessions'() {
      // Handlers of both windows count in the same variable, so the peak is that of the two
      // together. The 20 ms pause keeps calls open long enough to overlap.
      most = Math.max(most, ++running)
      await waitMs(20)
      running--
      return { sessions: [] }
    },
  })
  const windows = await Promise.all([openClient(), openClient()])
  const answers = await Promise.all(
    windows.map((window) =>
      window.evaluate(async () => {
        let done = 0
        const call = () => client.agent.listDiscoveredSessions('/').then(() => done++)
        const calls = Array.from({ length: 12 }, call)
        // Asked after twelve background calls, most of which must still be waiting for their turn.
        const role = await client.app.getConnectionRole()
        const doneBeforeRole = done
        await Promise.all(calls)
        // Fewer than 6 of the 12 calls were done when the role arrived, so the role did not queue
        // behind them.
        return { role, isFirst: doneBeforeRole < 6, done }
      }),
    ),
  )
  const answer = { role: 'owner', isFirst: true, done: 12 }
  expect(answers).toEqual([answer, answer])
  // A limit of two that each window kept for itself would let this reach 4.
  expect(most).toBe(2)
})

test('a stream whose line is cut again and again arrives whole and without doubles in both windows', async () => {
  const frames = 1500
  // Shared by the loop that emits frames and by the history handler, so the history tells a reader
  // at any moment how far the stream has come.
  let lastSeq = 0
  const { root, line, openClient } = await startServedPages({
    'agent.getSessionHistory': (_id: string, since: { sinceSeq: number }) => ({ lastSeq, sinceSeq: since.sinceSeq }),
  })
  const windows = await Promise.all([openClient(), openClient()])
  for (const window of windows) {
    // The simplest reader that there can be: it takes frames as they come, and reads on where it is told to.
    await window.evaluate(() => {
      const reader = { seen: [] as number[], doubles: 0, others: 0 }
      Object.assign(globalThis, { reader })
      const readOn = async () => {
        // Frames are only ever added in order from 1 and without gaps, so the number of frames
        // seen is also the last sequence number seen.
        const sinceSeq = reader.seen.length
        const page = await client.agent.getSessionHistory('s', { epoch: 'e', sinceSeq }).catch(() => null)
        // The start is read again after the wait, as live frames may have come meanwhile. Asked
        // since 5, with 6 and 7 arriving live and a history up to 9, the loop adds just 8 and 9. A
        // failed read counts as 0 and adds nothing.
        for (let seq = reader.seen.length + 1; seq <= (page?.lastSeq ?? 0); seq++) reader.seen.push(seq)
      }
      // Kept apart from the reader's list: it judges what the client delivers, so a frame that
      // comes again is counted even though the list would ignore it.
      let lastFrame = 0
      client.events.onSessionUpdate(({ sessionId, seq }) => {
        if (sessionId !== 's') reader.others++
        if (seq <= lastFrame) reader.doubles++
        lastFrame = seq
        // A frame beyond a gap is left out here. If 6 is the last one seen and 9 arrives, the
        // frames from 7 on are filled in by the next read of the history.
        if (seq === reader.seen.length + 1) reader.seen.push(seq)
      })
      client.events.onReconnect!(() => void readOn())
      client.sessionStreams.onCursor(() => void readOn())
      // The listeners are in place before the stream is acquired, so no frame or cursor can come
      // without being heard.
      client.sessionStreams.acquire('s')
      return readOn()
    })
  }
  // Emits the frames 1 to 1499 and ends with lastSeq at 1500. That last frame is never emitted, so
  // a reader gets it only by reading the history once more after the final cut.
  for (lastSeq = 1; lastSeq < frames; lastSeq++) {
    const update = { type: 'status', state: 'working' } as never
    // No window acquires the session 'other', so its frames must not be delivered; the reader
    // counts any that are.
    for (const sessionId of ['s', 'other']) {
      root.events.emit('session-update', { sessionId, epoch: 'e', seq: lastSeq, update, at: null })
    }
    // Cuts after the frames 400, 800 and 1200. The short pauses below let windows dial and read
    // between bursts.
    if (lastSeq % 400 === 0) line.cut()
    if (lastSeq % 5 === 0) await waitMs(2)
  }
  // The last frames come while there is no line at all.
  line.cut()
  for (const window of windows) {
    await window.waitForFunction(
      (count) => (globalThis as never as { reader: { seen: unknown[] } }).reader.seen.length === count,
      frames,
    )
    const { seen, doubles, others } = await window.evaluate(
      () => (globalThis as never as { reader: { seen: number[]; doubles: number; others: number } }).reader,
    )
    expect(seen).toEqual(Array.from({ length: frames }, (_, index) => index + 1))
    expect([doubles, others]).toEqual([0, 0])
  }
})

test.each([
  { name: 'a token that was never good', token: 'bad' },
  { name: 'a session that ends', token: undefined },
])('$name ends the connection for good', async ({ token }) => {
  const { root, lines, signIn, openClient } = await startServedPages()
  const session = signIn()
  const window = await openClient(token ?? session.token)
  if (!token) {
    // The call is answered first, so the session has been in use before it is revoked.
    await window.evaluate(() => client.app.getConnectionRole())
    root.db.revokeRemoteSession(session.sessionId, new Date().toISOString())
    // Revoking changes only the database here; the event is what makes the server look at its open
    // connections again.
    root.events.emit('tunnel-devices-changed', {})
  }
  await window.waitForFunction(() => client.connection.state() === 'revoked')
  const refusals = () => lines.filter(({ message }) => message === 'socket refused').length
  const before = refusals()
  // Leaves time for further attempts to dial, which would show as more refusals in the log.
  await waitMs(1500)
  // The bad token is refused once, and not again in 1.5 s. The session that ended had its socket
  // accepted earlier, and no later dial was refused either, so both counts stay at 0.
  expect([before, refusals()]).toEqual([token ? 1 : 0, token ? 1 : 0])
  // A later call is turned down with a code instead of waiting for a connection that won't come
  // back.
  expect(await window.evaluate(() => client.app.getConnectionRole().catch(({ code }) => code))).toBe('unauthenticated')
})

test('a server whose clock runs ahead of the page’s is taken for stopped only until it is back', async () => {
  const { line, open, signIn } = await startServedPages()
  const page = await open()
  let sockets = 0
  await page.routeWebSocket(/\/ws/, (socket) => {
    socket.connectToServer()
    // Only the first socket brings the notice of a shutdown, dated 20 s ahead of the clock that
    // the page goes by.
    if (sockets++ === 0) socket.send(JSON.stringify({ type: 'server.shutdown', data: { at: Date.now() + 20_000 } }))
  })
  await page.evaluate((token) => {
    globalThis.client = foundation.createHttpTransport({ token })
  }, signIn().token)
  const isConnected = () => page.waitForFunction(() => client.connection.state() === 'connected')
  // Each round cuts a connected line and expects exactly one more dial: 1 socket becomes 2, then 2
  // become 3.
  for (const count of [1, 2]) {
    await isConnected()
    expect(sockets).toBe(count)
    if (count === 2) {
      await page.evaluate(() => {
        const now = Date.now
        // Before the second cut the page's clock jumps 30 s, past the time that the notice named
        // 20 s ahead. A notice still believed by then would keep the client from dialling.
        Date.now = () => now() + 30_000
      })
    }
    line.cut()
    await expect.poll(() => sockets).toBe(count + 1)
  }
  await isConnected()
})

test('reads and uploads that hang on a line that fell silent end as on a cut one, and make room for what follows', async () => {
  let hanging = 0
  let isDead = true
  // While the line counts as dead, each call adds itself to hanging and never settles. The flag is
  // read when a call arrives, so calls made after the switch are answered.
  const answer = () => (isDead ? new Promise(() => hanging++) : { sessions: [] })
  const { openClient } = await startServedPages({
    'agent.listDiscoveredSessions': answer,
    'agent.uploadAttachment': answer,
  })
  const window = await openClient()
  await window.evaluate(() => {
    const upload = { target: { kind: 'staging' as const }, name: 'a', mimeType: 'image/png', bytes: new Uint8Array(9) }
    // Two reads take both places that there are for background calls, so the fourth call further
    // down can only be answered if these are given up.
    const calls = [
      client.agent.listDiscoveredSessions('/'),
      client.agent.listDiscoveredSessions('/'),
      client.agent.uploadAttachment(upload),
    ]
    // Failures become names at once: no rejection stays unhandled, and a name can be passed out of
    // the window.
    Object.assign(globalThis, { ends: calls.map((call) => call.catch((err: Error) => err.name)) })
  })
  // All three must have reached their handlers before the switch, or a late one would simply be
  // answered.
  await expect.poll(() => hanging).toBe(3)
  isDead = false
  const answers = await window.evaluate(() => {
    const now = Date.now
    // A clock that is a minute ahead stands in for a minute of silence, and the online event makes
    // the client look at its line now.
    Date.now = () => now() + 60_000
    dispatchEvent(new Event('online'))
    const { ends } = globalThis as never as { ends: Promise<unknown>[] }
    return Promise.all([...ends, client.agent.listDiscoveredSessions('/')])
  })
  const lost = 'ConnectionLostError'
  expect(answers).toEqual([lost, lost, lost, { sessions: [] }])
})

test.each([
  { line: 'was cut', isSilent: false },
  { line: 'fell silent', isSilent: true },
])('what was asked for on a line that $line is done once, and the page gets the answer', async ({ isSilent }) => {
  let commits = 0
  // Keeps the commit unfinished on the server while its line breaks, so the answer exists only
  // after the window is connected again.
  const done = Promise.withResolvers<string>()
  const { line, openClient } = await startServedPages({
    'git.commit'() {
      commits++
      return done.promise
    },
  })
  const window = await openClient()
  await window.evaluate(async () => {
    await client.app.getConnectionRole()
    // The promise stays in the window. Returning it would make evaluate wait for an answer that is
    // held back until later.
    Object.assign(globalThis, { answer: client.git.commit('/shop', 'Add a cart') })
  })
  // The commit must be under way before the line breaks; otherwise only the sending would be
  // tested.
  await expect.poll(() => commits).toBe(1)
  if (isSilent) line.fallSilent()
  else line.cut()
  // A cut line shows by itself, so the clock stays as it is. A silent one shows only by the time
  // that has passed, hence the 60 s.
  await window.evaluate(
    (aheadMs) => {
      const now = Date.now
      Date.now = () => now() + aheadMs
      dispatchEvent(new Event('online'))
    },
    isSilent ? 60_000 : 0,
  )
  await window.waitForFunction(() => client.connection.state() === 'connected')
  done.resolve('c0ffee')
  expect(await window.evaluate(() => (globalThis as never as { answer: unknown }).answer)).toBe('c0ffee')
  // The window got its answer over a new line, yet the handler ran once: asking again must not
  // commit again.
  expect(commits).toBe(1)
})

test('a window on another machine connects as soon as the desktop reaches that again', async () => {
  const { line, open, signIn } = await startServedPages()
  const window = await open()
  await window.evaluate((token) => {
    // Stores the listener that the client registers as the global report, so the test can play the
    // desktop and call it. The bridge must be there before the client is made.
    const onStateChanged = (report: unknown) => void Object.assign(globalThis, { report })
    Object.assign(globalThis, { __native: { remote: { onStateChanged } } })
    globalThis.client = foundation.createHttpTransport({ token })
  }, signIn().token)
  await window.waitForFunction(() => client.connection.state() === 'connected')
  // It would try by itself only much later.
  await window.evaluate(() => void Object.assign(globalThis, { setTimeout: () => 0 }))
  line.cut()
  await window.waitForFunction(() => client.connection.state() !== 'connected')
  await window.evaluate(`report({ state: { phase: 'connected' } })`)
  await expect.poll(() => window.evaluate(() => client.connection.state())).toBe('connected')
})

test('what a broken line held up arrives in the order in which it was asked for', async () => {
  const commits: string[] = []
  const { openClient } = await startServedPages({
    'git.commit'(_path: string, message: string) {
      commits.push(message)
      return 'c0ffee'
    },
  })
  const window = await openClient()
  await window.evaluate(() => client.app.getConnectionRole())
  const commit = (text: string) => window.evaluate((message) => client.git.commit('/shop', message), text)
  const held: Route[] = []
  // Holds the first two commit requests without answering them. Whatever comes after those two
  // passes, repeated requests included.
  await window.route(/commit/, (route) => void held.push(route), { times: 2 })
  const answers: Promise<unknown>[] = []
  for (const text of ['First', 'Second']) {
    answers.push(commit(text))
    // The second commit is asked for only when the first is held, so the order in held is certain.
    await expect.poll(() => held.length).toBe(answers.length)
  }
  // The second request breaks before the first. A client that sent each one again as soon as it
  // failed would deliver them the wrong way round.
  for (const route of held.reverse()) await route.abort()
  // Asked for after both have broken, the third must still queue behind what is to be repeated.
  await Promise.all([...answers, commit('Third')])
  expect(commits).toEqual(['First', 'Second', 'Third'])
})

test('an upload whose line broke goes out again, and one that a proxy refuses does not', async () => {
  const { openClient } = await startServedPages({
    async 'agent.uploadAttachment'({ uploadId, bytes }: { uploadId: string; bytes: AsyncIterable<Buffer> }) {
      return { uploadId, content: Buffer.concat(await Array.fromAsync(bytes)).toString() }
    },
  })
  const window = await openClient()
  await window.evaluate(() => client.app.getConnectionRole())
  const upload = () =>
    window.evaluate(() => {
      // The id is fixed and the handler returns it, which shows that the repeated upload still
      // carries the same one.
      const file = { target: { kind: 'staging' as const }, name: 'a.txt', mimeType: 'text/plain', uploadId: 'one' }
      return client.agent.uploadAttachment({ ...file, bytes: new Blob(['Ada']) }).catch(({ code }) => code)
    })
  // Breaks one request before the server sees it; the next try passes, since the route is used up.
  await window.route(/upload/, (route) => route.abort(), { times: 1 })
  expect(await upload()).toEqual({ uploadId: 'one', content: 'Ada' })
  // Also used up after one request. Were the upload sent again, it would reach the back end and
  // return its content instead of a code.
  await window.route(/upload/, (route) => route.fulfill({ status: 413, body: '<h1>Too Large</h1>' }), { times: 1 })
  expect(await upload()).toBe('blocked_upload')
})

test('a request that goes down with its page has not failed', async () => {
  const arrived = Promise.withResolvers<void>()
  const { openClient } = await startServedPages({
    'agent.listDiscoveredSessions'() {
      arrived.resolve()
      // The call never ends by itself, so it is certainly open when the page reloads.
      return new Promise(() => {})
    },
  })
  const window = await openClient()
  await window.evaluate(() => {
    // Globals are lost in a reload but localStorage is kept, so a failure reported while the page
    // goes down could still be read afterwards.
    client.agent.listDiscoveredSessions('/').catch(({ name }) => localStorage.setItem('told', name))
  })
  await arrived.promise
  await window.reload()
  expect(await window.evaluate(() => localStorage.getItem('told'))).toBeNull()
})

test('through an HTTPS proxy, which may log addresses, a page signs its socket in by a header', async () => {
  const { open, signIn } = await startServedPages()
  const page = await open()
  const { token } = signIn()
  const outcome = await page.evaluate(async (given) => {
    const dialled: string[] = []
    // Leads to the server, as the proxy would.
    class ProxiedSocket extends WebSocket {
      constructor(wanted: string, protocols?: string[]) {
        // Recorded before the address is changed, as this is the address that a proxy would see.
        dialled.push(wanted)
        // The protocols are passed on untouched: a browser sends them in a header of the handshake
        // and not in the address.
        super(wanted.replace('wss://proxy.example', location.origin.replace('http', 'ws')), protocols)
      }
    }
    Object.assign(globalThis, { WebSocket: ProxiedSocket })
    const { connection } = foundation.createHttpTransport({ baseUrl: 'https://proxy.example', token: given })
    return { state: await new Promise((resolve) => connection.onState(resolve)), dialled }
  }, token)
  // One dial was enough, and the address that it used does not contain the token.
  expect(outcome).toEqual({ state: 'connected', dialled: [expect.not.stringContaining(token)] })
})

test('a page does not wait for a socket that neither opens nor fails', async () => {
  const { open, signIn } = await startServedPages()
  const page = await open()
  const role = await page.evaluate((token) => {
    // Has no events and never reports anything, just like a socket that hangs while connecting.
    const WebSocket = class {
      close() {}
    }
    // The real timer must be kept first: once the global is replaced, soon would otherwise call
    // itself without end.
    const later = globalThis.setTimeout
    // Runs timers a hundred times faster, so that a wait of 10 s takes 100 ms.
    const soon = (run: () => void, ms: number) => later(run, ms / 100)
    Object.assign(globalThis, { WebSocket, setTimeout: soon })
    return foundation.createHttpTransport({ token }).app.getConnectionRole()
  }, signIn().token)
  // No socket in this page can ever open, so the answer has come another way.
  expect(role).toBe('owner')
})

test('a message that is none of ours is dropped, and the next one arrives', async () => {
  const { open, signIn } = await startServedPages()
  const page = await open()
  const warnings: string[] = []
  page.on('console', (entry) => entry.type() === 'warning' && warnings.push(entry.text()))
  await page.routeWebSocket(/\/ws/, (socket) => {
    socket.connectToServer()
    // An object without a type, a text that is no JSON, and a proper message, in that order. When
    // the last is heard, the first two have been dealt with.
    for (const text of ['{"data":1}', 'no JSON', '{"type":"sessions-changed","data":[]}']) socket.send(text)
  })
  const heard = await page.evaluate(async (token) => {
    const transport = foundation.createHttpTransport({ token })
    return new Promise((resolve) => transport.events.onSessionsChanged(resolve))
  }, signIn().token)
  expect(heard).toEqual([])
  expect(warnings).toHaveLength(2)
  expect(warnings[0]).toContain('[http-transport] dropped malformed WS message: Error: frame without a string type')
})

test('a terminal answers what is typed in its view, and nothing passes for typed that may not have arrived', async () => {
  const binding = { terminalId: 't', incarnation: 'i', viewId: 'v', lease: 'l', producerId: 'p' }
  const typed: string[] = []
  const terminalChannel: TerminalChannelService = {
    isAttachRequest: isTerminalAttachRequest,
    openViewAttach(terminalId, _request, _owner, ready) {
      // The message of this error is what the window must see as the reason of its failed attach.
      if (terminalId !== 't') throw new Error('There is no such terminal.')
      ready()
    },
    attachView(_view, sink, attached) {
      // The attachment is reported before any output is sent. The window checks that it also gets
      // them in this order.
      attached({ binding, replay: { data: 'screen' } } as unknown as TerminalAttachResult)
      sink('terminal-output-v2', { terminalId: 't', data: 'more' })
    },
    async applyAction({ seq, action }) {
      // The size of 0 by 0 that the window sends is turned down here with a code, so the test sees
      // a refusal beside two successes.
      if (action.kind !== 'input') return { status: 'rejected', seq, code: 'invalid-bounds' }
      typed.push(action.data)
      // The text counts as typed although no receipt ever follows, which is the state that the
      // window can't tell from a lost message.
      return action.data === 'never answered' ? new Promise(() => {}) : { status: 'applied', seq }
    },
    setWindowHidden() {},
    releaseConnection() {},
  }
  const { line, openClient } = await startServedPages({}, { terminalChannel })
  const window = await openClient()
  const outcome = await window.evaluate(async () => {
    await client.app.getConnectionRole()
    const order: string[] = []
    // Listens before it attaches, since output may follow the attachment at once.
    client.events.onTerminalOutputV2(({ data }) => order.push(data))
    const missing = await client.attachTerminalView('x', { viewId: 'v' }).catch(({ message }) => message)
    const attached = ({ replay }: { replay: { data: string } }) => void order.push(replay.data)
    // The replay is noted in the callback and not after the await, which could resume only when
    // the output has already been noted.
    const { binding } = await client.attachTerminalView('t', { viewId: 'v' }, { attached })
    const send = (seq: number, action: TerminalAction) =>
      client.sendTerminalAction({ ...binding, seq, digest: '', action }).then(
        ({ status, code }) => code ?? status,
        ({ message }: Error) => message,
      )
    const input = (data: string) => ({ kind: 'input' as const, data })
    const answers = await Promise.all([
      send(1, input('a')),
      send(2, input('b')),
      send(3, { kind: 'resize', cols: 0, rows: 0 }),
    ])
    Object.assign(globalThis, { pending: send(4, input('never answered')) })
    return { order, missing, answers }
  })
  expect(outcome).toEqual({
    order: ['screen', 'more'],
    missing: 'There is no such terminal.',
    answers: ['applied', 'applied', 'invalid-bounds'],
  })
  // The cut may come only when the server has the last input; before that, the message itself
  // might be what is lost.
  await vi.waitFor(() => expect(typed).toEqual(['a', 'b', 'never answered']))
  line.cut()
  expect(await window.evaluate(() => (globalThis as never as { pending: Promise<string> }).pending)).toBe(
    'Terminal connection interrupted. Delivery is unconfirmed.',
  )
})

test('files come and go as bytes, and refusals keep the words and codes of the back end', async () => {
  const { folder, openClient } = await startServedPages({
    async 'agent.uploadAttachment'({ name, bytes }: { name: string; bytes: AsyncIterable<Buffer> }) {
      let size = 0
      for await (const chunk of bytes) size += chunk.length
      return { name, size }
    },
    'app.importOnboardingRepos'() {
      throw new CodedError('method_not_found', 'This server does not offer it.', { kind: 'not-found' })
    },
  })
  writeFiles(folder, { 'notes.txt': 'Ada Lovelace' })
  const window = await openClient()
  const outcome = await window.evaluate(async (path) => {
    // Errors become lists of their name, words and code, which can leave the window. A call that
    // succeeds against expectation gives a string and so fails the comparison.
    const message = (call: Promise<unknown>) =>
      call.then(JSON.stringify, ({ name, message, code }) => [name, message, code])
    // In 'Ada Lovelace' the L is at index 4, so 4 bytes from there are 'Love'. The end of 8 is
    // exclusive, and the whole file has 12 bytes.
    const { bytes, ...description } = await client.app.readFile(path, { start: 4, maxBytes: 4 })
    const progress: number[] = []
    const buffer = new Uint8Array(2_000_000)
    // A view on part of a larger buffer. A client that sent the buffer behind it would upload
    // 2,000,000 bytes and not the 1,500,000 that the test expects.
    const bytesToSend = buffer.subarray(0, 1_500_000)
    const upload = { target: { kind: 'staging' as const }, name: 'a.bin', mimeType: 'image/png', bytes: bytesToSend }
    const uploaded = await client.agent.uploadAttachment(upload, { onProgress: (part) => progress.push(part) })
    return {
      text: new TextDecoder().decode(bytes),
      description,
      uploaded,
      progress: progress.at(-1),
      relative: await message(client.app.readFile('notes.txt', { start: 0, maxBytes: 1 })),
      malformed: await message(client.app.readFile(path, {} as never)),
      malformedUpload: await message(client.agent.uploadAttachment({} as never)),
      missing: await message(client.app.importOnboardingRepos()),
    }
  }, `${folder}/notes.txt`)
  expect(outcome).toMatchObject({
    text: 'Love',
    description: { name: 'notes.txt', start: 4, end: 8, totalBytes: 12 },
    uploaded: { name: 'a.bin', size: 1_500_000 },
    progress: 1,
    relative: ['CodedError', 'readFile requires an absolute path, got: notes.txt', expect.any(String)],
    malformed: ['TypeError', 'readFile: invalid input', undefined],
    malformedUpload: ['TypeError', 'uploadAttachment: invalid input', undefined],
    missing: ['CodedError', 'This server does not offer it.', 'method_not_found'],
  })
})

test('a call ends with the signal that it was made with', async () => {
  // The answer would take 5 s, far longer than the 50 ms until the abort, so only the signal can
  // have ended the call.
  const { openClient } = await startServedPages({ 'agent.listDiscoveredSessions': () => waitMs(5000) })
  const window = await openClient()
  const outcome = await window.evaluate(async () => {
    const abort = new AbortController()
    const call = foundation.withAbortSignal(client.agent, abort).listDiscoveredSessions('/')
    setTimeout(() => abort.abort(), 50)
    return call.catch(({ name }) => name)
  })
  expect(outcome).toBe('AbortError')
})

test('codes and tokens leave the address once they have done their work', async () => {
  const { server, signIn, open } = await startServedPages()
  const code = new URL(server.createSignInAddress()).searchParams.get('bootstrap')
  // The fields are evaluated in their order, and the first one is awaited, so the others describe
  // the page after the exchange is done.
  const exchange = (page: Page) =>
    page.evaluate(async () => ({
      handled: await foundation.exchangeUrlAuthParams(),
      refusal: foundation.readPairingRefusal(),
      isSignedIn: foundation.readSessionToken() !== undefined,
      address: location.search + location.hash,
    }))
  // A guessed code is refused but still taken out of the address, while mode stays.
  const stranger = await exchange(await open('/?bootstrap=guess&mode=x'))
  expect(stranger).toEqual({ handled: true, refusal: 'bootstrap', isSignedIn: false, address: '?mode=x' })
  const first = await exchange(await open(`/?bootstrap=${code}&mode=x#/a`))
  expect(first).toEqual({ handled: true, refusal: undefined, isSignedIn: true, address: '?mode=x#/a' })
  // Whoever is signed in needs no second code, and is not told of a used one.
  const again = await exchange(await open(`/?bootstrap=${code}`))
  expect(again).toEqual({ handled: true, refusal: undefined, isSignedIn: true, address: '' })
  // Without a code in the address there is nothing to handle, even though these pages share a
  // context that is signed in.
  expect(await exchange(await open('/'))).toMatchObject({ handled: false })

  const { token } = signIn()
  const page = await open(`/?token=${token}&mode=x&more=y#/a`)
  const chosen = await page.evaluate(async () => {
    const transport = await foundation.selectBackendTransport()
    const role = await transport.app.getConnectionRole()
    return { role, token: foundation.readSessionToken(), address: location.search + location.hash }
  })
  // The token from the address has replaced the one that the code brought earlier. Of the address,
  // mode and the hash are left; token and more are gone.
  expect(chosen).toEqual({ role: 'owner', token, address: '?mode=x#/a' })

  // Anybody can write a link with a token that was never good.
  const misled = await open('/?token=garbage#/a')
  const kept = await misled.evaluate(async () => {
    const transport = await foundation.selectBackendTransport()
    const role = await transport.app.getConnectionRole()
    return { role, token: foundation.readSessionToken(), address: location.search + location.hash }
  })
  // The token that was stored before is still in use, and the bad one has left the address all the
  // same.
  expect(kept).toEqual({ role: 'owner', token, address: '#/a' })
})

// Skipped where no windows can be opened. The longer limit leaves time for starting a desktop
// shell.
test.skipIf(noWindows)(
  'a desktop window reaches its own back end with the same client',
  { timeout: 60_000 },
  async () => {
    onTestFinished(await openTestScreen())
    const desktop = createTestShell({ '/index.html': pageHtml })
    onTestFinished(() => desktop.end())
    const { shell } = desktop
    const { root } = openTestBackend()
    connectDesktopPages({
      ...unobservedPages,
      root,
      channels: shell.ipc,
      // A function, because there is no window yet at this point; the one created below is found
      // when the list is asked for.
      pages: () => shell.windows().map(({ page }) => page),
      isRemote: () => false,
    })
    await shell.start()
    // The bridge exposes the three calls of the channel as __ipc, which is how a page in this
    // window can reach the back end without a server.
    const { page } = shell.createWindow({
      bridgeScript: `bridge.expose('__ipc', { invoke: bridge.invoke, send: bridge.send, on: bridge.on })`,
    })
    await page.loadFile('index.html')
    // The script of the page may still be running after the load, so this tries again until
    // foundation is there.
    await vi.waitFor(async () => expect(await evaluate(page, 'typeof foundation')).toBe('object'))

    const outcome = await evaluate(
      page,
      `(async () => {
      const client = await foundation.selectBackendTransport()
      const heard = []
      client.events.onSettingsChanged((settings) => heard.push(settings))
      const refusal = await client.app.setSetting('themeMode', 'blue').catch(({ name, code }) => [name, code])
      await client.app.setSetting('themeMode', 'dark')
      const settings = await client.app.getSettings()
      while (heard.length === 0) await new Promise((resolve) => setTimeout(resolve, 10))
      return { isServed: 'connection' in client, refusal, settings, heard }
    })()`,
    )
    // Only the second change was accepted, so exactly one event is expected, and it must agree
    // with the settings that were read back.
    const settings = [{ key: 'themeMode', value: 'dark' }]
    expect(outcome).toEqual({
      isServed: false,
      refusal: ['CodedError', 'invalid_setting'],
      settings: expect.arrayContaining(settings),
      heard: [expect.arrayContaining(settings)],
    })
  },
)
