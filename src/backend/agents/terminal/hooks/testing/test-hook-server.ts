/*
 * Runs real hook servers for tests, on a temporary data folder and a test database, with a
 * receiver that records what it is handed. The servers of one ground share folder, database and
 * adapter, so a later `start` finds what an earlier one has stored. `start` reads port and token
 * from the endpoint file for direct posts, and its `launch` captures the relay, which `hook` needs
 * to run a real hook command. Clean-up is tied to the running test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { readStatusLine } from '#backend/agents/adapters/hooks/status-line.ts'
import type { HookRelay } from '#backend/agents/adapters/members/hooks.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { ExternalSessions } from '../external/external-sessions.ts'
import { createHookServer, type HookServerOptions } from '../hook-server.ts'
import type { HookEventOptions, NativeHookActivity } from '../terminal-hooks.ts'

/** A data folder on which hook servers are started one after the other, for one agent `agent` and one session `session`. */
export function openHookGround(members: Partial<AgentAdapter> = {}) {
  const folder = temporaryFolder()
  // A shell must get the relay's path as one word.
  const dataDir = join(folder.path, "it's data")
  const store = openTestDatabase()
  const { database: db } = store
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter()
  let relay: HookRelay
  // Captures the relay of the latest launch. The empty object still counts as added hooks in
  // `prepareTerminalHooks`, where undefined would give `hooked: false`.
  const nativeHooks = (launch: { relay: HookRelay }) => ((relay = launch.relay), {})
  // A test's own hooks are laid over these defaults. If it brings its own `nativeHooks`, the relay
  // is no longer captured and `hook` cannot be used.
  const hooks = { nativeHooks, readStatusLine, heldResponses: {}, ...members.hooks }
  // `hooks` must follow `...members`, or a test's partial hooks would replace the merged ones.
  const adapter: AgentAdapter = { id: 'agent', name: 'Agent', command: 'agent', args: [], ...members, hooks }
  const getAdapterMap = () => new Map([[adapter.id, adapter]])
  // Vitest runs these callbacks in reverse order, so servers and child processes, which register
  // later, are stopped before the database and the folder go away.
  onTestFinished(() => {
    store[Symbol.dispose]()
    folder.remove()
  })

  async function start(options: Partial<HookServerOptions> = {}) {
    const ignore = () => {}
    const shared = { db, logger, getAdapterMap }
    const external = new ExternalSessions({
      ...shared,
      events,
      placeOf: () => ({ repoId: '', worktreeId: '' }),
      conversationScope: () => undefined,
      drives: () => false,
      announceSessions: ignore,
      onCreated: ignore,
      onChanged: ignore,
      onGone: ignore,
    })
    // `options` is spread last, so a test can replace each of the parts given here.
    const server = createHookServer({
      ...shared,
      dataDir,
      settingsWriter: createSettingsWriter({ db, events }),
      external,
      chats: () => ({
        claimsHookEvent: () => undefined,
        routeSubagentHook: (id) => ({ parentSessionId: id, followed: false }),
      }),
      qm: undefined,
      dataFolderTargets: () => [],
      isRecovering: () => false,
      ...options,
    })
    const heard = {
      events: [] as (TerminalHookSignal & HookEventOptions)[],
      readings: [] as ObservedSettings[],
      hungUp: [] as string[],
      activity: [] as NativeHookActivity[],
    }
    server.deliverTo({
      routeHookEvent(event, _adapterId, how) {
        // An event with the origin `session` passes, and so does one with a `nativeRunId` whatever
        // its origin. With the origin `other` and no such id, it is answered with undefined and
        // not recorded.
        if (event.origin?.originId !== 'session' && !event.nativeRunId) return undefined
        heard.events.push({ ...event, ...how })
        return { kind: 'bound', sessionId: 'session' }
      },
      recordObservation: (_sessionId, reading) => heard.readings.push(reading),
      heldRequestEnded: (_sessionId, requestId) => heard.hungUp.push(requestId),
      noteNativeHookActivity: (report) => heard.activity.push(report),
    })
    // Registered before the start, so that a server whose start fails is stopped too.
    onTestFinished(() => server.stop())
    await server.startHookServer()
    // The file is read only after the start has resolved, and again at each start, so the values
    // belong to this server.
    const { port, token } = JSON.parse(readFileSync(join(dataDir, 'hooks/endpoint.json'), 'utf8')) as {
      port: number
      token: string
    }
    // Goes to the server without a relay process. Another `bearer` or `path` lets a test see how
    // the server answers a wrong one.
    const post = (body: object, bearer = token, path = '/agents/hooks') =>
      fetch(`http://127.0.0.1:${port}${path}`, {
        method: 'POST',
        headers: { authorization: `Bearer ${bearer}` },
        body: JSON.stringify(body),
      })
    const program = { command: 'agent', args: [], env: {}, cwd: folder.path }
    const launch = () => server.prepareTerminalHooks({ adapter, sessionId: 'session', originRunId: 'run', program })
    return { server, external, heard, port, token, post, launch }
  }

  /** Runs a command as a program of the session would. */
  function run(command: string, input: object, runId = 'run') {
    // These are the variables of `originEnvironment`. They come after `process.env`, so that ids
    // inherited by the test process do not win.
    const env = { ...process.env, ORVANE_HOOK_ORIGIN: 'session', ORVANE_HOOK_RUN: runId }
    // With `exec` the command takes the place of the shell, so the kill and the exit code concern
    // the command itself.
    const child = spawn(`exec ${command}`, { shell: true, env })
    onTestFinished(() => void child.kill('SIGKILL'))
    // `input` may replace the `session_id`. Closing stdin lets a command that reads to the end go
    // on.
    child.stdin.end(JSON.stringify({ session_id: 'conversation', ...input }))
    // Both streams are drained while the exit is awaited, since a child that fills an unread pipe
    // would block and never exit.
    const done = Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')])
    return { child, done: done.then(([stdout, stderr, [code]]) => ({ stdout, stderr, code: code as number })) }
  }

  // Needs an earlier `launch`: until then `relay` is unset and this throws.
  const hook = (event: string, input: object = {}) => run(relay.command(event), input)
  return {
    addTasks: (...ids: string[]) => store.addTasks(...ids),
    addSessions: (...ids: string[]) => store.addSessions(...ids),
    db,
    dataDir,
    folder: folder.path,
    lines,
    logger,
    events,
    adapter,
    start,
    run,
    hook,
    // A function, because the relay is assigned only after this object has been returned, and a
    // later launch replaces it.
    relay: () => relay,
  }
}
