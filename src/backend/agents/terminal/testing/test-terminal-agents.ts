/*
 * Runs the terminal agent service on a test database, with spies and small in-memory terminals as
 * its ports, so that a test can play the program, the person and the hooks. `launch` starts a
 * session and answers handles that feed output, exits, keys, hook signals and status back to the
 * service. The maps in the closure tie the two sides together: the service's calls to the ports
 * fill them under the session's id, and the handles look there. Time moves only when the test
 * moves it.
 */
import { randomUUID } from 'node:crypto'
import { onTestFinished, vi } from 'vitest'
import type { ProgramStatus } from '#common/terminal/program-status.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { HookSignal, TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { TerminalLaunch } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import type { StartTerminalRequest } from '#backend/terminals/service/start-terminal.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { TerminalAgentPorts } from '../ports.ts'
import { createSessionFolders } from '../session-folders.ts'
import { createTerminalAgentService } from '../terminal-agent-service.ts'

/** Makes an object in which every member that isn't given is a spy that answers nothing. */
// oxlint-disable-next-line typescript/no-unnecessary-type-parameters -- the place of the call says which port it is
const spies = <Port>(given: Record<PropertyKey, unknown> = {}) =>
  new Proxy(given, { get: (known, name) => (known[name] ??= vi.fn<() => void>()) }) as Port

// The global `setTimeout` is looked up at each call, so after `vi.useFakeTimers()` promised waits
// run on the same clock as plain timers. Only the delay is honoured: a value or an abort signal
// passed with it is ignored.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}))

/** The service on a clock that the test moves, with terminals in which nothing runs: for its rules of time and order. */
export function openTerminalAgents(members: Partial<AgentAdapter> = {}) {
  // Comes first, so that the timers and dates made from here on belong to the test's clock.
  vi.useFakeTimers()
  const folder = temporaryFolder({})
  const stored = openTestDatabase()
  const db = stored.database
  const adapter: AgentAdapter = {
    id: 'agent',
    name: 'Agent',
    command: 'agent',
    args: [],
    terminalCommand: 'agent',
    ...members,
  }
  const events = new BackendEventEmitter()
  const terminals = new Map<
    string,
    { request: StartTerminalRequest; typed: string[]; print?: (chunk: string) => void }
  >()
  // The service is handed this very array, so a test changes the screen by changing the array in
  // place.
  const screen: string[] = []
  const runs = new Map<string, string>()
  // Filled when the service begins to wait for a terminal's end; a handle's `exit` works only
  // after that.
  const exits = new Map<string, (exit: object) => void>()
  // `inbox` is declared further down, which works because `getInboxPointer` reads it when it is
  // called, not when this object is made.
  const manager = spies<ReturnType<TerminalAgentPorts['manager']>>({
    owns: () => true,
    admitLaunch: async (_id: string, admitted: AgentAdapter) => admitted,
    promptContextOf: () => ({ getInboxPointer: () => inbox.pointerFor('') }),
  })
  // The first read of a member makes its spy and keeps it, so a test finds the same spy that the
  // service called. Don't await such an object: its `then` would be a spy too, and the wait would
  // never end.
  const inbox = spies<TerminalAgentPorts['inbox']>()
  const reviewItems = spies<TerminalAgentPorts['reviewItems']>()
  const submissions = spies<TerminalAgentPorts['submissions']>()
  const recordFact = vi.fn<TerminalAgentPorts['recordFact']>()
  const hooks = spies<TerminalAgentPorts['hooks']>({
    async prepareTerminalHooks({ sessionId, originRunId }: { sessionId: string; originRunId: string }) {
      // `hook` sends this back as `clientRunId`, so its events name the run that was prepared last
      // for the session.
      runs.set(sessionId, originRunId)
      // A test turns hooks on by giving `hooks` among the adapter's `members`.
      return { hooked: adapter.hooks !== undefined, args: [], env: {}, settings: {} }
    },
    answerHeldRequest: vi.fn<() => boolean>(() => true),
    releaseHiddenDialogs: () => [],
    reportHooksSilent: vi.fn<() => Promise<void>>(async () => {}),
  })
  // The service's input and the person's keys both pass here, so `typed` has them in the order in
  // which they arrived. The recorder is told of the data before it counts as typed.
  const sendInput = (id: string, data: string) => {
    terminals.get(id)!.request.agent!.inputRecorder!.beforeInput(data)
    terminals.get(id)!.typed.push(data)
  }
  // A list while keys are held, even an empty one; undefined otherwise.
  let heldKeys: [id: string, keys: string][] | undefined
  const service = createTerminalAgentService({
    db,
    events,
    logger: createRecordingLogger().logger,
    launching: spies({
      getAdapterMap: () => new Map([[adapter.id, adapter]]),
      programs: spies({ resolve: () => ({ path: process.execPath, env: {} }) }),
      launchCommands: { buildAgentEnv: () => ({}) },
      launchMcp: spies({ overlayFor: () => ({}) }),
      quotaHolds: spies({ refreshForLimit: async () => {} }),
      accounts: spies(),
      agentVersions: spies(),
      capabilities: spies(),
      organisation: spies(),
    }),
    terminals: spies({
      async startTerminal(request: StartTerminalRequest) {
        // The session's id doubles as the terminal's id, which is why every map here can be read
        // with the id that `launch` made.
        terminals.set(request.agentSessionId!, { request, typed: [] })
        return { terminalId: request.agentSessionId }
      },
      onOutput(id: string, print: (chunk: string) => void) {
        terminals.get(id)!.print = print
        return () => {}
      },
      sendInput,
      // Holds back only what comes through a handle's `type`. After typing 'a' and 'b' during a
      // hold, `typed` has neither; the release sends both in that order, and later keys go
      // straight through.
      holdKeys() {
        heldKeys = []
        return () => {
          for (const [id, keys] of heldKeys!) sendInput(id, keys)
          heldKeys = undefined
        }
      },
      getBuffer: () => '',
      getTerminalPid: () => null,
      getProgramStatusSummary: () => ({}),
      waitForTerminalExit: (id: string) => new Promise((resolve) => exits.set(id, resolve)),
      readTerminalLines: async () => ({ lines: screen }),
    }),
    orbiters: undefined,
    hooks,
    feeds: spies(),
    childRuns: spies(),
    inbox,
    reviewItems,
    submissions,
    manager: () => manager,
    folders: createSessionFolders(folder.path),
    attachments: { staging: folder.path, ofTask: () => `${folder.path}/attachments` },
    agentEnvironment: async () => ({}),
    preTrusts: () => false,
    workspaceMcp: spies({ open: async () => ({ port: 1, systemPrompt: '', stop() {} }) }),
    isWatched: () => true,
    refreshLogin() {},
    recordFact,
    track() {},
  })
  // Works only inside a running test. The service hears of the shutdown while its clock, database
  // and folder still exist.
  onTestFinished(() => {
    service.markSessionsForShutdown()
    vi.useRealTimers()
    stored[Symbol.dispose]()
    folder.remove()
  })

  const route = (event: TerminalHookSignal) =>
    service.routeHookEvent(event, adapter.id, { seeded: false, alive: true, holdable: true })

  async function launch(more: Partial<TerminalLaunch> = {}) {
    const id = randomUUID()
    const at = new Date().toISOString()
    db.saveSessionMetadata({ id, adapterId: adapter.id, worktreePath: folder.path, createdAt: at, lastActiveAt: at })
    const session = await service.launch({ sessionId: id, request: { adapterId: adapter.id }, kind: 'new', ...more })
    // Read after the launch, because `startTerminal` makes the entry and `onOutput` adds `print`
    // to it. `typed` stays the live array, so later input shows in it.
    const { typed, print } = terminals.get(id)!
    return {
      session,
      typed,
      print: (chunk = 'text') => print!(chunk),
      exit: (exitCode: number) => exits.get(id)!({ exitCode, signal: null, stopped: false }),
      type: (keys: string) => (heldKeys ? void heldKeys.push([id, keys]) : sendInput(id, keys)),
      /** An event that carries the session's origin. */
      hook: (signal: HookSignal, facts: Partial<TerminalHookSignal> = {}) =>
        route({
          sessionId: session.platformSessionId ?? '',
          origin: { originId: id, clientRunId: runs.get(id) },
          ...facts,
          ...signal,
        } as TerminalHookSignal),
      status(status: Omit<ProgramStatus, 'id'>) {
        const headline = { id: '', ...status, updatedAt: new Date().toISOString() }
        events.emit('terminal-program-status-changed', { terminalId: id, summary: { headline }, version: 1 })
      },
    }
  }

  return {
    screen,
    service,
    db,
    manager,
    hooks,
    recordFact,
    inbox,
    reviewItems,
    submissions,
    folder: folder.path,
    launch,
    route,
  }
}
