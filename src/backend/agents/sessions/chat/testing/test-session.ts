/*
 * Builds a whole back end around real `AcpAgentSession` objects for tests: a temporary folder, a
 * database in it, a scripted agent and a recording logger. Sessions write each update that isn't
 * stored yet to the database, and a session created later starts from what the database holds,
 * which is how a test plays a restart. `start` goes through `create` and then launches the agent,
 * either without an Orbiter or through one. Everything opened is taken down when the test
 * finishes, so `openBackEnd` has to be called while a test runs. `transcriptOf` and `settled` help
 * tests to check what came of it.
 */
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { createRememberedSignIns, noQuotaHolds, ownLoginsOnly } from '#backend/agents/launch/testing/quiet-accounts.ts'
import { createLaunchMcp } from '#backend/agents/launch/launch-mcp.ts'
import { noOrganisation, nothingCached } from '#backend/agents/launch/testing/quiet-launching.ts'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { OpenOrbiterAgent, OrbiterAgentBinding } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { startOrbiter, type RunningOrbiter } from '#orbiter/testing/running-orbiter.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import { AcpAgentSession } from '../agent-session.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import type { ChatLaunchOptions, RestoredSession } from '../session-launch.ts'
import type { ChatSessionServices } from '../session-services.ts'
import { quietChatServices } from './quiet-services.ts'

/** A back end for tests: with a database and a scripted agent, and as much of a session manager as a session needs. */
export interface TestBackEnd {
  database: AppDatabase
  agent: ScriptedAgent
  adapter: AgentAdapter
  folder: string
  /**
   * Filled by the recording logger that every session of this back end gets unless its `services`
   * replace it.
   */
  lines: RecordedLine[]
  /** A session whose object takes over what is stored of it. */
  create: (options?: TestSessionOptions) => AcpAgentSession
  /** Creates a session and starts its agent. */
  start: (options?: TestSessionOptions & ChatLaunchOptions) => Promise<AcpAgentSession>
  /** The stored log. */
  log: () => SessionUpdate[]
}

/**
 * Each group is spread over the defaults, so a test names only what it cares about. `onUpdate` is
 * the exception: it runs after the built-in storing instead of replacing it.
 */
export interface TestSessionOptions {
  callbacks?: Partial<ChatSessionCallbacks>
  services?: Partial<ChatSessionServices>
  restored?: RestoredSession
}

const ignore = () => {}
/**
 * The two callbacks left out of the type need the database and the kept allowances, so `create`
 * supplies them itself.
 */
const quietCallbacks: Omit<ChatSessionCallbacks, 'onUpdate' | 'onAllowed'> = {
  admitLaunch: async ({ initializedAdapter }) => initializedAdapter,
  mayBeginTurn: () => true,
  onStateChange: ignore,
  onFreshConversation: ignore,
  onConversationReplaced: ignore,
  onModeAnswered: ignore,
  onContextDelivered: ignore,
  onAuthFailure: ignore,
  onFileWrite: ignore,
  onPublishedPr: ignore,
  onLimitTurnSettled: ignore,
  onModeLoweringFailed: ignore,
  onSubagentRunEnded: ignore,
  onHostProcessStarted: ignore,
  onSubagentMessageLost: ignore,
  onQuotaHoldChange: ignore,
  onLinkLost: ignore,
  onTurnFailed: ignore,
  continuesAfterLimit: () => true,
}

/**
 * All sessions of a back end share this id, so a second `create` finds the updates and prompts
 * that the first one stored.
 */
export const sessionId = 'session'

/**
 * With 'child' the sessions get no `orbiters` service at all; with 'Orbiter' they get the one made
 * by `createTestOrbiters`.
 */
export type Road = 'child' | 'Orbiter'

export function openBackEnd({
  road = 'child',
  script,
  adapter: members,
  additionalDirectories = [],
}: {
  road?: Road
  script?: Parameters<typeof scriptedAgent>[0]
  adapter?: Partial<AgentAdapter>
  additionalDirectories?: string[]
} = {}): TestBackEnd {
  const folder = temporaryFolder()
  // The script is spread last, so a test may give its own `opened` in place of the empty list.
  const agent = scriptedAgent({ opened: [], ...script })
  const database = openAppDatabase(join(folder.path, 'app.db'))
  const { logger, lines } = createRecordingLogger()
  const orbiters = road === 'Orbiter' ? createTestOrbiters(database) : undefined
  const sessions: AcpAgentSession[] = []
  // The order matters: sessions end while the agent, the Orbiter and the database still exist,
  // because flushing their last updates writes to the database. The folder goes last, since the
  // database file lies in it.
  onTestFinished(async () => {
    for (const session of sessions) {
      // A session that fails to end must not keep the remaining ones, or the steps below, from
      // being cleaned up.
      await session.terminate({ immediate: true, silent: true }).catch(() => {})
      // What the agent said while it ended.
      session.updates.flush()
    }
    await orbiters?.[Symbol.asyncDispose]()
    agent[Symbol.dispose]()
    database.close()
    folder.remove()
  })
  const adapter: AgentAdapter = {
    id: 'scripted',
    name: 'Scripted agent',
    command: agent.command,
    args: agent.args,
    ...members,
  }
  const launching: Omit<ChatSessionServices, 'logger' | 'database'> = {
    launchCommands: {
      // Takes the command from the scripted agent and not from `adapter`, so overriding `command`
      // or `args` in the adapter's members doesn't change what is built here.
      buildLaunchCommand: () => ({ command: agent.command, args: agent.args, env: {} }),
      // Passes on nothing but the PATH, which keeps other variables of the developer's machine out
      // of this environment.
      buildAgentEnv: () => ({ PATH: process.env.PATH ?? '' }),
    },
    accounts: ownLoginsOnly,
    signIns: createRememberedSignIns(),
    programVersion: async () => null,
    capabilities: nothingCached,
    organisation: noOrganisation,
    quotaHolds: noQuotaHolds,
    launchMcp: createLaunchMcp(database),
    version: '1.0.0',
    orbiters,
    ...quietChatServices,
  }

  /** What the user allowed, as the manager keeps it with the session's row. */
  let allowances = {}
  // Reads the stored state anew on each call. Fields in `restored` replace the stored ones whole;
  // they aren't merged with them.
  const create: TestBackEnd['create'] = ({ callbacks, services, restored } = {}) => {
    const queuedPrompts = database.getSessionPendingPrompts(sessionId).map((prompt) => ({ ...prompt, sources: {} }))
    const session = new AcpAgentSession({
      id: sessionId,
      descriptor: {
        adapterId: adapter.id,
        adapterName: adapter.name,
        worktreePath: folder.path,
        repoId: '',
        repoRootPath: folder.path,
        worktreeId: 'worktree',
        orvaneTrusted: true,
        accountId: null,
        additionalDirectories,
        adapterConfig: adapter,
      },
      services: { ...launching, logger, database, ...services },
      restored: { updates: database.getSessionUpdates(sessionId), queuedPrompts, allowances, ...restored },
      callbacks: {
        ...quietCallbacks,
        // Kept outside the session as a plain object, so that the next session created from this
        // back end is restored with the same allowances.
        onAllowed: (allowing) => void (allowances = Object.fromEntries(allowing.allowances)),
        ...callbacks,
        // Stands after the spread of `callbacks`, so a test's own `onUpdate` can't displace the
        // storing. It is called at the end, when the update can already be read from the log.
        onUpdate(id, update, stamp) {
          // An update marked as stored is in the log already; appending it again would shift the
          // place of all that follow. Numbers start at 1, so `seq` 3 is found at index 2. The soft
          // check marks the test as failed without throwing into the session's code.
          if (!stamp.stored) database.appendSessionUpdate(id, update, stamp.at)
          // Pages find their place by this number, live and in the stored log alike.
          expect.soft(database.getSessionUpdates(id)[stamp.seq - 1]?.update).toEqual(update)
          callbacks?.onUpdate?.(id, update, stamp)
        },
      },
    })
    // Registered before anything is launched, so a session whose `initialize` fails is still ended
    // with the test.
    sessions.push(session)
    return session
  }

  return {
    database,
    agent,
    adapter,
    folder: folder.path,
    lines,
    create,
    async start(options = {}) {
      const session = create(options)
      await session.initialize(adapter, options)
      return session
    },
    log: () => database.getSessionUpdates(sessionId).map(({ update }) => update),
  }
}

/** The log as a person would read it: one line for each entry, streamed text joined. */
export function transcriptOf(updates: readonly SessionUpdate[]): string[] {
  const lines: string[] = []
  let isSpeaking = false
  for (const update of updates) {
    const isSpeech = update.type === 'session_update' && update.update.sessionUpdate === 'agent_message_chunk'
    const text = describeUpdate(update)
    // Takes the last line off and puts it back longer: the chunks "Hel" and "lo" become "agent:
    // Hel" and then "agent: Hello". Any other update in between makes the next chunk start a new
    // line.
    if (isSpeech && isSpeaking) lines.push(`${lines.pop()}${text}`)
    else lines.push(isSpeech ? `agent: ${text}` : text)
    isSpeaking = isSpeech
  }
  return lines
}

function describeUpdate(update: SessionUpdate): string {
  switch (update.type) {
    case 'user_prompt':
      return `${update.steered ? 'steered' : 'user'}: ${update.text}`
    case 'prompt_queued':
      return `queued: ${update.text}`
    case 'prompt_dropped':
      return `dropped: ${update.reason}`
    case 'prompts_held':
      return `held: ${update.promptIds.length}`
    case 'turn_complete':
      return `ended: ${update.stopReason}`
    case 'turn_closed':
      return `closed ${update.scope}: ${update.outcome}`
    case 'error':
      return `error: ${update.message}`
    case 'permission_resolved':
      return `permission: ${update.optionId ?? update.outcome}`
    case 'status':
      return `status: ${update.notice?.kind ?? update.message}`
    case 'session_update': {
      const { update: own } = update
      // Content other than text adds nothing to the line, but still counts as speech and so
      // doesn't break it.
      if (own.sessionUpdate === 'agent_message_chunk') return own.content.type === 'text' ? own.content.text : ''
      // Gives, for example, "tool_call_update completed", or the bare name when the update has no
      // status.
      const status = 'status' in own ? ` ${String(own.status)}` : ''
      return `${own.sessionUpdate}${status}`
    }
    default:
      return update.type
  }
}

export const settled = (session: AcpAgentSession, ...states: AcpAgentSession['state'][]) =>
  waitUntil(() => states.includes(session.state), { what: `${states.join(' or ')} instead of ${session.state}` })

/** Real Orbiters, each of which a new back end can take over. */
function createTestOrbiters(database: AppDatabase) {
  // Both variables outlive a single `open`, so that a later one without a launch reaches the same
  // Orbiter and can name the owner before it.
  let orbiter: RunningOrbiter | undefined
  let owner = { pid: process.pid, startIdentity: 'linux:test:1', token: 'none', acquiredAt: '' }
  const incarnationId = 'incarnation'

  return {
    getExisting: (id: string) => database.getOrbiterSession(id),
    async open(request: OpenOrbiterAgent): Promise<OrbiterAgentBinding> {
      const { launch, recovery } = request
      const now = new Date().toISOString()
      const isNew = launch !== undefined
      if (isNew) {
        orbiter = await startOrbiter()
        // The incarnation id is the same each time, so the row of an earlier launch has to go
        // before the new one is inserted.
        database.deleteOrbiterSession(sessionId, incarnationId)
        database.insertOrbiterSession({
          sessionId,
          incarnationId,
          endpoint: orbiter.settings.endpoint,
          bearerToken: orbiter.settings.token,
          installId: 'install',
          orbiter: { pid: orbiter.pid, startIdentity: 'linux:test:1' },
          runtimeRefs: [],
          recovery: recovery ?? { version: 1, state: {} },
          now,
        })
      }
      // Must be read before `owner` is replaced below. A new row has no owner to name, while a
      // takeover names the one whose lease it succeeds.
      const expectedOwner = isNew ? undefined : owner
      owner = { ...owner, token: crypto.randomUUID(), acquiredAt: now }
      database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner, expectedOwner })
      // Without a launch this relies on an earlier `open` having started the Orbiter.
      let connection = await orbiter!.connect()
      if (launch) {
        // Asked right before the spawn, after all the waiting above; if it throws, no agent is
        // started.
        request.assertLaunchCurrent?.(launch)
        const { command, args, env, cwd } = launch
        await connection.spawn({ argv: [command, ...args], env, cwd })
      }
      return {
        // A getter, because `redial` puts another connection in place; a plain property would go
        // on handing out the first.
        get connection() {
          return connection
        },
        db: database,
        scope: { sessionId, incarnationId, ownerToken: owner.token },
        record: database.getOrbiterSession(sessionId)!,
        foreignIncarnation: false,
        mcpPort: connection.welcome.mcpPort ?? 0,
        mcpToken: 'token-of-the-tools',
        mcpHandoverKeepsPairs: true,
        setMcpUpstream: (port) => connection.setMcpUpstream(port),
        detach: async () => connection.close(),
        stop: () => connection.stop(),
        async redial() {
          connection = await orbiter!.connect()
        },
      }
    },
    async [Symbol.asyncDispose]() {
      // Nothing was started when no session was launched on this road.
      await orbiter?.[Symbol.asyncDispose]()
    },
  }
}
