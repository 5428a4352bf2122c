/*
 * Runs the server program as a real child process and checks what becomes of a terminal when the
 * server is killed, a socket breaks or several views watch one shell. Each test starts a server of
 * its own, starts a terminal by HTTP request, then types and reads the screen through a SocketView
 * on a WebSocket. Folder, port and token stay the same over a restart, so the same terminal id can
 * be asked for again, with a new view on a new socket.
 */
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { skipWithout } from '#test/kit/system-programs.ts'
import { writeSocketQuery } from '#common/server/socket.ts'
import type { TerminalActionReceipt } from '#common/terminal/actions.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { WebSocket } from 'ws'
import { SocketView } from '../testing/test-view.ts'

const program = fileURLToPath(new URL('../../../server/server.ts', import.meta.url))

/** Starts a server in a process of its own, which can be killed and started again. */
async function startOwnServer() {
  // The fixed prompt gives the last test a '$' to wait for, and that test also opens this very
  // file in vim.
  const folder = temporaryFolder({ 'home/.bashrc': "PS1='$ '\n" })
  // Shells outlive a killed server, so they have to be ended apart from it, and before the folder
  // they work in is removed.
  onTestFinished(() => {
    endProcessesNaming(folder.path)
    folder.remove()
  })
  const start = async (port: string) => {
    const started = await startProgram({
      command: process.execPath,
      args: [program, '--data-dir', `${folder.path}/data`, '--port', port],
      env: { HOME: `${folder.path}/home`, ORVANE_ORBITER_RUNTIME_ROOT: `${folder.path}/runtimes` },
    })
    const [address] = await started.waitForOutput(/http:\S+/, 30_000)
    return { started, address: new URL(address) }
  }
  // Port 0 lets the system choose a free port. A restart asks for the chosen number again, so the
  // origin read here stays valid.
  let { started, address } = await start('0')
  const { origin, port } = address
  let token = ''
  const request = async <T>(path: string, body?: unknown): Promise<T> => {
    const response = await fetch(origin + path, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    const text = await response.text()
    // Status and text are compared together, so that a failed request shows the server's answer in
    // the test output.
    expect({ status: response.status, text }).toMatchObject({ status: 200 })
    return (text ? JSON.parse(text) : undefined) as T
  }
  // This first request goes out with an empty token. Later ones carry the received token, because
  // request reads the variable at each call.
  const bootstrap = address.searchParams.get('bootstrap')
  ;({ token } = await request<{ token: string }>('/api/auth/exchange', { bootstrap }))
  return {
    folder: folder.path,
    request,
    // Reads the variable at call time, so after a restart it is the new process that is killed.
    kill: () => started.kill(),
    async restart() {
      ;({ started } = await start(port))
    },
    openSocket(clientId = 'page') {
      const wishes = { scopesSessionStreams: true, offersViewRequests: true, legacyOutputScoped: true }
      const query = writeSocketQuery({ token, clientId, deliveryGeneration: 1, countsEvents: true, ...wishes })
      return new WebSocket(`${origin.replace('http', 'ws')}/ws?${query}`)
    },
  }
}

test('a shell goes on while its back end is killed, and its screen is back afterwards', async () => {
  const server = await startOwnServer()
  const { terminalId } = await server.request<{ terminalId: string }>('/terminal/start', { cols: 100, rows: 30 })
  const view = new SocketView(terminalId)
  await view.connect(server.openSocket())
  // The typed line is echoed on the screen as well. Because the shell has to work out 42 and its
  // pid, the echo, which reads "now: $A, pid $$", can't be mistaken for the output.
  await view.type('A=$((6 * 7)); (sleep 3; echo "later: $A") & echo "now: $A, pid $$"\r')
  await view.shows('now: 42')
  const pid = /pid (\d+)/.exec(await view.screen())![1]

  await server.kill()
  await server.restart()
  const [listed] = await waitUntil(
    async () => {
      const terminals = await server.request<ListedTerminal[]>('/terminal/list')
      return terminals.every(({ reconnecting }) => !reconnecting) && terminals
    },
    { what: 'the shell to be found again' },
  )
  expect(listed).toMatchObject({ id: terminalId, exited: false, cols: 100, rows: 30 })
  const again = new SocketView(terminalId)
  await again.connect(server.openSocket())
  await again.shows(`now: 42, pid ${pid}`)
  // The background job prints three seconds after it was typed, whether the server is up by then
  // or not. The line must be on the screen in both cases.
  await again.shows('later: 42')
  await again.type('echo "still $$"; exit 7\r')
  await again.shows(`still ${pid}`)
  await waitUntil(async () => (await server.request<ListedTerminal[]>('/terminal/list'))[0]!.exited, {
    what: 'the exit',
  })

  // This time the shell has already exited, so the exit code and the screen must come back without
  // a running program.
  await server.kill()
  await server.restart()
  const [exited] = await server.request<ListedTerminal[]>('/terminal/list')
  expect(exited).toMatchObject({ id: terminalId, exited: true, exitCode: 7 })
  const last = new SocketView(terminalId)
  await last.connect(server.openSocket())
  await last.shows(`still ${pid}`)
  await server.request('/terminal/close', { terminalId })
  expect(await server.request<ListedTerminal[]>('/terminal/list')).toEqual([])
}, 120_000)

test('a back end that is killed while it lets go of an exited shell knows of the exit afterwards', async () => {
  const server = await startOwnServer()
  const { terminalId } = await server.request<{ terminalId: string }>('/terminal/start', {})
  const view = new SocketView(terminalId)
  await view.connect(server.openSocket())
  // $PPID is the parent of the shell, the process that holds its terminal.
  await view.type('echo "now: $((6 * 7)), held by $PPID"\r')
  await view.shows('now: 42')
  const orbiterPid = Number(/held by (\d+)/.exec(await view.screen())![1])
  void view.type('exit 7\r')
  // The loop has no pause, so that the kill follows as closely as possible on the end of the
  // holding process.
  while (await isProcessAlive(orbiterPid));
  await server.kill()

  await server.restart()
  const listed = () => server.request<ListedTerminal[]>('/terminal/list')
  await expect.poll(listed).toMatchObject([{ id: terminalId, exited: true, exitCode: 7 }])
  const last = new SocketView(terminalId)
  await last.connect(server.openSocket())
  await last.shows(`held by ${orbiterPid}`)
}, 120_000)

test('ten thousand typed lines arrive once and in order, though the connection breaks three times', async () => {
  const server = await startOwnServer()
  const { terminalId } = await server.request<{ terminalId: string }>('/terminal/start', {})
  const view = new SocketView(terminalId)
  let socket = server.openSocket()
  await view.connect(socket)
  const file = `${server.folder}/typed`
  // What arrives is judged by the file that cat writes, since the screen can't hold ten thousand
  // lines.
  await view.type(`cat > ${file}\r`)

  const lines = Array.from({ length: 10_000 }, (_, index) => `line ${index + 1}`)
  const answers: Promise<TerminalActionReceipt>[] = []
  for (const [index, line] of lines.entries()) {
    answers.push(view.type(`${line}\n`))
    if (index % 50 === 49) await answers[index - 49]
    if (index % 2500 !== 2499 || index === lines.length - 1) continue
    // Ends the socket without a closing handshake, while the latest lines may still be unanswered.
    // The same view then goes on with a new socket.
    socket.terminate()
    socket = server.openSocket()
    await view.connect(socket)
  }
  const receipts = await Promise.all(answers)
  expect(new Set(receipts.map(({ status }) => status))).toEqual(new Set(['applied']))
  // Ctrl+D at the start of a line ends the input of cat.
  await view.type('\x04')
  // The added 1 is the newline after the last line. A file that grew too long also ends the wait,
  // and then fails the exact comparison.
  await waitUntil(() => readFileSync(file, 'utf8').length >= lines.join('\n').length + 1, { what: 'the last line' })
  expect(readFileSync(file, 'utf8')).toBe(`${lines.join('\n')}\n`)
}, 120_000)

/** Waits until both views show the same, since the program may still be drawing for one of them. */
async function expectSame(view: SocketView, other: SocketView) {
  await vi.waitFor(async () => expect(await view.state()).toEqual(await other.state()), 5000)
}

test('every view shows the same, after megabytes of output, in a full-screen program and after a restart', async ({
  skip,
}) => {
  skipWithout('vim', skip)
  const server = await startOwnServer()
  const { terminalId } = await server.request<{ terminalId: string }>('/terminal/start', { cols: 100, rows: 30 })
  const open = async (page: string, claim?: { cols: number; rows: number }) => {
    const view = new SocketView(terminalId)
    await view.connect(server.openSocket(`${page}-page`), claim && { claim })
    return view
  }
  const first = await open('first')
  // The numbers alone make about 5.5 megabytes of output.
  await first.type('seq 1 800000; echo "filled"\r')
  await first.shows('filled')
  await first.type('vim -N -u NONE -c "set number mouse=a" ~/.bashrc\r')
  await first.shows('1 PS1=')
  const second = await open('second')
  await expectSame(second, first)

  // Claims a smaller size than the 100 by 30 the terminal was started with.
  const third = await open('third', { cols: 90, rows: 25 })
  await third.type('oa line\x1b:echo "written"\r')
  await third.shows('written')
  await expectSame(third, first)
  const state = await first.state()
  // The first view claimed no size, yet it has 25 rows too: the size belongs to the terminal, not
  // to a view.
  expect(state.screen).toHaveLength(25)

  await server.kill()
  await server.restart()
  const found = async () => (await server.request<ListedTerminal[]>('/terminal/list'))[0]?.reconnecting === false
  await waitUntil(found, { what: 'the terminal to be found again' })
  const last = await open('last')
  expect(await last.state()).toEqual(state)
  await last.type(':q!\r')
  await last.shows('$')
}, 120_000)
