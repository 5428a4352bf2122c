/*
 * Installs a packed server on a host over SSH and follows it through an update, a desktop's
 * connection, a stop and its removal. One master connection carries the commands, and a long sleep
 * in a terminal serves as the work that must survive: it outlives the update and a plain stop, and
 * ends when sessions are ended or the server is uninstalled. The steps build on each other, as
 * tokens, ports and the terminal's id from earlier installs are compared later.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, expect, test, vi } from 'vitest'
import { buildStopServerScript } from '#backend/remote/install/posix/running-server.ts'
import { runProbe } from '#backend/remote/install/probe.ts'
import { remoteDaemonPaths } from '#backend/remote/install/server-layout.ts'
import { installOn } from '#backend/remote/install/testing/install-on.ts'
import { passwordAskpass } from '#backend/remote/ssh/askpass/handles.ts'
import { startMasterConnection } from '#backend/remote/ssh/master-connection.ts'
import { runSsh } from '#backend/remote/ssh/run-ssh.ts'
import { SshCommandExecutor } from '#backend/remote/ssh/ssh-executor.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createHostCleanup } from '#main/remote/hosts/cleanup/host-cleanup.ts'
import { openConnecting } from '#main/remote/attempts/open-connecting.ts'
import packageJson from '../package.json' with { type: 'json' }
import { schemaVersion } from '#backend/storage/migrations/index.ts'
import type { DaemonUsage } from '#common/remote/cleanup-report.ts'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { pageBuildMeta, serverPaths } from '#common/server/http.ts'
import { packServer } from '#test/kit/host-layers.ts'
import { isProcessAlive } from '#test/kit/processes.ts'
import { pageClient } from '#test/kit/requests.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'

/**
 * Without the closing slash, so that the search below also finds the bare path of the folder.
 */
const checkout = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '')

afterEach(() => void vi.unstubAllEnvs())

test.skipIf(missingSshHost())(
  'a server runs on a host that has nothing of Orvane, and what works there outlives its update',
  { timeout: 600_000 },
  async () => {
    const build = packServer()
    await using host = await openHost({ homeName: 'a tester' })
    const askpass = await passwordAskpass(host.password, { target: host.config, exec: runSsh })
    const master = await startMasterConnection(host.config, askpass, undefined)
    // Given the master's control path, the commands run over the connection that is signed in
    // already.
    const executor = new SshCommandExecutor(host.config, undefined, undefined, master.controlPath)
    // Replacing a running server is allowed, since the second install meets the first one at work.
    const install = (layers = build.layers) =>
      installOn(executor, layers, { version: build.version, schemaVersion, replaceRunning: true })
    const connect = ({ port, token }: { port: number; token: string }) => {
      const origin = `http://127.0.0.1:${port}`
      const read = async <Answer>(path: string) =>
        (await (await fetch(origin + path, { headers: { Authorization: `Bearer ${token}` } })).json()) as Answer
      return { ...pageClient(origin, token), read }
    }

    const first = await install()
    const server = connect(first)
    expect(await server.read(serverPaths.version)).toMatchObject({ buildId: build.version, schemaVersion })
    expect(await server.tunnel.listDevices()).toEqual([])
    const { terminalId } = await server.terminal.start({ initialCommand: 'sleep 98765' })
    // The odd duration makes this process easy to tell from others. It is looked up anew at each
    // call, so the same function shows that it started, lives on or is gone.
    const findSleeper = () => host.listProcesses().find(({ command }) => command.startsWith('sleep 98765'))
    await expect.poll(findSleeper).toBeDefined()
    const sleeper = findSleeper()!
    // Joins command line, program and environment of each process. A mention of the checkout in
    // any of them would mean that the server leans on files which a host wouldn't have.
    const ofCheckout = host.listProcesses().filter(({ pid, command }) => {
      const start = `${command}${readlinkSync(`/proc/${pid}/exe`)}${readFileSync(`/proc/${pid}/environ`, 'utf8')}`
      return start.includes(checkout)
    })
    expect(ofCheckout).toEqual([])

    // A build that differs in its programs alone.
    const next = build.layers.map((layer) => (layer.id === 'server' ? { ...layer, key: 'next' } : layer))
    // Only the layer whose key changed is sent; the others are on the host already.
    const second = await install(next)
    expect(second.shipped).toEqual(['server'])
    expect(second.token).not.toBe(first.token)
    const again = connect(second)
    // The new server has to find the terminal that the earlier one started. Its id is the same,
    // and the process number below shows that the shell's work wasn't started again.
    await expect.poll(async () => (await again.terminal.list()).map(({ id }) => id)).toEqual([terminalId])
    expect(await isProcessAlive(sleeper.pid)).toBe(true)
    const usage: DaemonUsage = { agentSessions: [], connectedClients: [] }
    expect(await again.read(serverPaths.usage)).toEqual(usage)
    // A page that stayed open over unsaved work has the earlier token.
    await connect({ ...first, port: second.port }).app.getSettings()

    // A window finds this desktop's pages at a local address, and behind them the host's back end.
    const settings = new Map<string, string>()
    const { logger } = createRecordingLogger()
    const { resolvers, dispose } = openConnecting({
      db: {
        // A key that was never set is read as the text "null" and so gives null, where parsing
        // undefined would throw.
        getSettingParsed: (key) => JSON.parse(settings.get(key) ?? 'null') as unknown,
        setSetting: (key, text) => void settings.set(key, text),
      },
      logger,
      dataDir: host.clientHome,
      version: packageJson.version,
      channel: 'source',
      release: null,
      appPath: checkout,
      desktopId: 'desk',
      remoteDirName: defaultServerDirName,
      start: {},
      // Nobody is there to answer a question, so the password is handed over when connecting.
      canPrompt: async () => false,
      onSocketLost() {},
      readHints: () => ({}),
      saveHints: () => {},
    })
    const { signal } = new AbortController()
    const connection = await resolvers.ssh.start(host.config, { password: host.password }, signal, () => {}, {})
    // The token is that of the second install, so the desktop joined the running server and didn't
    // put another in its place.
    expect(connection).toMatchObject({ token: second.token, uiMode: 'desktop' })
    const window = connect({ port: connection.localPort, token: connection.token })
    expect((await window.terminal.list()).map(({ id }) => id)).toEqual([terminalId])
    // What follows the # isn't sent, so this asks for the root page.
    const page = await (await fetch(`http://127.0.0.1:${connection.localPort}/#/tasks`)).text()
    expect(page).toContain('<title>Orvane</title>')
    expect(page).not.toContain(pageBuildMeta)
    await connection.cleanup()
    await dispose()

    // With endSessions the terminals go too, so the sleeper has to disappear; the stop further
    // down leaves this out and the sleeper stays.
    const stop = buildStopServerScript(remoteDaemonPaths(), { endSessions: true })
    expect(await executor.execFile('sh', ['-c', stop], 60_000)).toMatchObject({ exitCode: 0 })
    await expect.poll(findSleeper).toBeUndefined()
    // The host remembers that the server was stopped and didn't just vanish.
    expect(await runProbe(executor, defaultServerDirName)).toMatchObject({ daemon: undefined, stoppedOnPurpose: true })

    const data = join(host.home, defaultServerDirName, serverFiles.data)
    // Gathers every log the server kept. Both tokens were in use by now, so either could have been
    // written down.
    const logs = [join(data, 'server.log'), ...readdirSync(join(data, 'logs')).map((name) => join(data, 'logs', name))]
    for (const path of logs)
      expect(readFileSync(path, 'utf8')).not.toMatch(new RegExp(`${first.token}|${second.token}`))

    // A server that stopped leaves its shells at work; with its folder they go.
    const third = await install(next)
    // The first sleeper ended with its session, so this one is new.
    await connect(third).terminal.start({ initialCommand: 'sleep 98765' })
    await expect.poll(findSleeper).toBeDefined()
    await executor.execFile('sh', ['-c', buildStopServerScript(remoteDaemonPaths(), {})], 60_000)
    // One look is enough, as the stop script has finished by now.
    expect(findSleeper()).toBeDefined()
    const { controlPath } = master
    // Lends out the test's own connection. Its release does nothing, because the connection is
    // still needed and is closed at the very end.
    const joinHost = async () => ({ controlPath, release: async () => {} })
    const uninstall = { authorizedKeys: false, uninstall: true, forceUninstall: false }
    // Each part is reported by itself. The server was stopped before, so there is no usage to
    // tell, and nothing of it may remain.
    expect(await createHostCleanup({ desktopId: 'desk', joinHost }).runCleanup(host.config, uninstall)).toEqual({
      usage: { value: null },
      uninstall: { status: 'ok' },
      remains: { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' },
    })
    await expect.poll(findSleeper).toBeUndefined()
    // The programs that held its agents lay beside it.
    expect(readdirSync(host.home)).toEqual(['.ssh'])
    // Closed last, since the commands above ran over this connection. There may be no askpass to
    // clean up.
    await Promise.all([master.cleanup(), askpass?.cleanup()])
  },
)
