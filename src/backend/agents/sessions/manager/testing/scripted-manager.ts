import { join } from 'node:path'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { createAgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { quietLaunchingOptions } from '#backend/agents/launch/testing/quiet-launching.ts'
import { quietChatServices } from '#backend/agents/sessions/chat/testing/quiet-services.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import { createTrustTest } from '#backend/repos/library/trust.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { AgentAccountRow } from '#backend/storage/tables/agent-accounts.ts'
import {
  createTestInstallation,
  openTestInstallation,
  type TestInstallation,
} from '#backend/terminals/orbiter-host/testing/test-installation.ts'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import { managerOf, type AgentSessionManager, type ManagerRooms } from '../agent-session-manager.ts'
import { createManagerParts, type ManagerOptions } from '../create-manager.ts'
import type { ManagerGround } from '../manager-ground.ts'
import { createStoredPlaces } from '../ports/stored-places.ts'
import { quietPorts } from './quiet-ports.ts'

/** A session manager with its own database, for which a scripted agent works: for tests, and for long fault runs. */
export interface TestManager {
  manager: AgentSessionManager
  /** The parts that the manager is made of. */
  context: ManagerGround & ManagerRooms
  db: AppDatabase
  /** The frames that went to readers of transcripts, oldest first. */
  frames: SessionStreamFrame[]
  lines: RecordedLine[]
  /** Resolves when the session's record has one of these states. */
  settled: (id: string, ...states: string[]) => Promise<unknown>
  /** Starts another back end on the same data. With `kill`, the first one gets no chance to let go of its agents. */
  restart: (how?: 'kill' | 'quit') => Promise<TestManager>
}

export interface TestManagerSetup {
  script?: Parameters<typeof scriptedAgent>[0]
  adapter?: Partial<AgentAdapter>
  /** Where agents run: as children of the back end, or in Orbiters that outlive it. */
  road?: 'child' | 'Orbiter'
  options?: Partial<ManagerOptions>
  /** The ids of accounts that sessions can be given. All of them use the agent's own login. */
  accounts?: readonly string[]
}

export const scripted = 'scripted'

/** Opens the manager. `onEnd` takes what is to be done once it is no longer needed, the latest first. */
export function openScriptedManager(
  setup: TestManagerSetup,
  onEnd: (end: () => Promise<void> | void) => void,
): TestManager & { agent: ScriptedAgent; folder: string } {
  const agent = scriptedAgent({ opened: [], ...setup.script })
  const folder = temporaryFolder()
  const installation = setup.road === 'Orbiter' ? createTestInstallation() : undefined
  const db = installation?.db ?? openAppDatabase(join(folder.path, 'app.db'))
  onEnd(async () => {
    agent[Symbol.dispose]()
    await installation?.[Symbol.asyncDispose]()
    if (!db.isClosed()) db.close()
    folder.remove()
  })
  const back = openBackEnd({ setup, agent, folder: folder.path, installation, onEnd }, db, installation?.installation)
  return { ...back, agent, folder: folder.path }
}

interface Machine {
  setup: TestManagerSetup
  agent: ScriptedAgent
  folder: string
  installation: TestInstallation | undefined
  onEnd: (end: () => Promise<void> | void) => void
}

/** Trusts folders that no catalog has, in which most tests work. */
function trustOutsideCatalog(db: AppDatabase): ManagerOptions['placeTrust'] {
  const trust = createTrustTest(db)
  function findUntrusted(folder: string) {
    const untrusted = trust.findUntrusted(folder)
    return untrusted?.locations.some(({ kind }) => kind !== 'path') ? untrusted : undefined
  }
  return {
    findUntrusted,
    async assertMayRun(folders) {
      const [untrusted] = folders.flatMap((folder) => findUntrusted(folder) ?? [])
      if (untrusted) throw repoUntrusted(untrusted)
    },
  }
}

function openBackEnd(machine: Machine, db: AppDatabase, orbiters: ManagerOptions['orbiters']): TestManager {
  const { setup, agent, folder, installation, onEnd } = machine
  if (setup.accounts) db.listAccountRows = () => setup.accounts!.map(accountRow)
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  const frames: SessionStreamFrame[] = []
  events.on('session-update', (frame) => frames.push(frame))
  const adapter: AgentAdapter = {
    id: scripted,
    name: 'Scripted agent',
    command: agent.command,
    args: agent.args,
    ...setup.adapter,
  }
  const cipher = { encrypt: (text: string) => text, decrypt: (text: string) => text, unlock: async () => true }
  const launching = createAgentLaunching({
    ...quietLaunchingOptions,
    db,
    events,
    logger,
    cipher: cipher as never,
    builtIn: [() => adapter],
  })
  const placeTrust = trustOutsideCatalog(db)
  const { ground, rooms } = createManagerParts({
    ...quietPorts,
    db,
    events,
    logger,
    launching,
    chat: { ...quietChatServices, ...launching, placeTrust, logger, database: db, version: '1.0.0', orbiters },
    orbiters,
    placeTrust,
    places: createStoredPlaces(db),
    panelChats: undefined,
    attachmentRootOf: (taskId) => join(folder, 'attachments', taskId ?? 'none'),
    ...setup.options,
  })
  const context = { ...ground, ...rooms }
  const manager = managerOf(rooms)
  onEnd(() => (db.isClosed() ? undefined : manager.terminateAll()))

  return {
    manager,
    context,
    db,
    frames,
    lines,
    settled: (id, ...states) =>
      waitUntil(() => states.includes(manager.findSessionRecord(id)?.state ?? 'none'), {
        what: `${states.join(' or ')} instead of ${manager.findSessionRecord(id)?.state}`,
      }),
    async restart(how = 'quit') {
      manager.beginShutdown()
      if (how === 'quit') await manager.detachOrbitersForShutdown()
      // Whatever this back end would still write finds the database closed, as after its death.
      else for (const session of context.live.acp.values()) session.orbiterBinding?.connection.close()
      manager.terminateAll()
      db.close()
      if (!installation) return openBackEnd(machine, openAppDatabase(join(folder, 'app.db')), undefined)
      const next = openTestInstallation(installation.runtime.folder.path, { logger })
      onEnd(() => next.db.close())
      return openBackEnd(machine, next.db, next.installation)
    },
  }
}

const accountRow = (id: string, sortOrder: number): AgentAccountRow => ({
  id,
  baseAdapterId: scripted,
  label: id,
  isCli: true,
  createdAt: '',
  sortOrder,
  historyMode: 'shared',
  color: null,
  ownConfigEntries: [],
})
