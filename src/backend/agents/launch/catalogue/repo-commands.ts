import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { CatalogReadOptions, RepoCommandsAnswer } from '#common/agents/capabilities.ts'
import type { AvailableCommand } from '#common/session/acp.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { CatalogueGround } from './catalogue-ground.ts'
import { isNeverProbed, type Validity } from './validity.ts'

/** A further question for the probe session that reads a folder's commands, which saves a second process. */
export interface Passenger {
  /** Asks the agent of the probe session. Never fails. */
  ask(session: AcpAgentSession): Promise<void>
  /** Called when no session came about. */
  leave(err: unknown): void
}

/** The slash commands that an agent offers in a folder, under its default account. */
export interface RepoCommands {
  /** The commands in a folder. `board` is called only when a probe session starts, and answers who goes along. */
  read(
    adapter: AgentAdapter,
    cwd: string,
    options: CatalogReadOptions,
    board: () => Passenger | undefined,
  ): Promise<RepoCommandsAnswer>
  runningRefresh(adapter: AgentAdapter, cwd: string): Promise<RepoCommandsAnswer> | undefined
  store(adapter: AgentAdapter, cwd: string, commands: AvailableCommand[]): void
  known(adapter: AgentAdapter, cwd: string): AvailableCommand[]
}

/** What is known of one agent in one folder. `epoch` identifies the program and the sign-in of that time. */
interface CommandCatalog {
  list?: { commands: AvailableCommand[]; at: number; epoch: string }
  unanswered?: { at: number; epoch: string }
  running?: { answer: Promise<RepoCommandsAnswer>; epoch: string }
}

const defaultCommandsWaitMs = 5000
const unansweredBackOffMs = 60_000

export function createRepoCommands(ground: CatalogueGround, validity: Validity): RepoCommands {
  const { db, events, logger, accounts, probes, now } = ground
  const catalogs = new Map<string, CommandCatalog>()

  function catalogOf({ id }: AgentAdapter, cwd: string): CommandCatalog {
    const key = `${id}\0${resolve(homedir(), cwd)}`
    return catalogs.get(key) ?? catalogs.set(key, {}).get(key)!
  }
  const scopeOf = (adapter: AgentAdapter) => ({ adapter, account: accounts.effectiveAccount(adapter.id, null) })
  const epochOf = (adapter: AgentAdapter) => JSON.stringify(validity.circumstancesOf(scopeOf(adapter)))
  const storedAnswer = ({ list }: CommandCatalog, resolved: boolean) => ({ commands: list?.commands ?? [], resolved })

  function store(adapter: AgentAdapter, cwd: string, commands: AvailableCommand[], isAlwaysTold = false): void {
    const catalog = catalogOf(adapter, cwd)
    const isNews = !isDeepStrictEqual(catalog.list?.commands, commands)
    catalog.list = { commands, at: now(), epoch: epochOf(adapter) }
    delete catalog.unanswered
    if (isNews || isAlwaysTold) events.emit('repo-commands-changed', { adapterId: adapter.id, cwd })
  }

  function runningRefresh(adapter: AgentAdapter, cwd: string) {
    const { running } = catalogOf(adapter, cwd)
    return running?.epoch === epochOf(adapter) ? running.answer : undefined
  }

  function refresh(adapter: AgentAdapter, cwd: string, passenger: Passenger | undefined): Promise<RepoCommandsAnswer> {
    const catalog = catalogOf(adapter, cwd)
    const epoch = epochOf(adapter)
    const listBefore = catalog.list
    const waitMs = adapter.commandsUpdateWaitMs ?? defaultCommandsWaitMs
    const fields = { adapterId: adapter.id, cwd }
    const { promise: answer, resolve: settle } = Promise.withResolvers<RepoCommandsAnswer>()
    catalog.running = { answer, epoch }

    function hand(resolved: boolean): void {
      if (catalog.running?.answer === answer) delete catalog.running
      settle(storedAnswer(catalog, resolved))
    }

    /** Stores what the probe has read. True when the stored list is the answer. */
    function take(commands: AvailableCommand[] | undefined): boolean {
      if (db.isClosed() || epochOf(adapter) !== epoch) return false
      // A session at work has told a newer list.
      if (catalog.list !== listBefore) return true
      if (commands) {
        store(adapter, cwd, commands, true)
        return true
      }
      logger.info('refreshRepoCommands unanswered', { ...fields, waitMs })
      catalog.unanswered = { at: now(), epoch }
      return false
    }

    probes
      .run({ adapter, accountId: scopeOf(adapter).account, cwd, label: 'cmd-probe' }, async (session, initialize) => {
        await initialize()
        const isTold = await session.waitForAvailableCommandsUpdate(waitMs)
        hand(take(isTold ? session.getCapabilitiesSnapshot().availableCommands : undefined))
        await passenger?.ask(session)
      })
      .catch((err: unknown) => {
        logger.warn('refreshRepoCommands failed', { ...fields, err })
        // A refused sign-in has moved the epoch by now, and must hold back the next picker all the same.
        if (!db.isClosed()) catalog.unanswered = { at: now(), epoch: epochOf(adapter) }
        hand(false)
        passenger?.leave(err)
      })
    return answer
  }

  return {
    store,
    runningRefresh,
    known: (adapter, cwd) => catalogOf(adapter, cwd).list?.commands ?? [],
    async read(adapter, cwd, { force, mount }, board) {
      const catalog = catalogOf(adapter, cwd)
      const { list, unanswered } = catalog
      const epoch = epochOf(adapter)
      const wasUnanswered = unanswered?.epoch === epoch && now() - unanswered.at < unansweredBackOffMs
      if (list && !force) {
        const isFresh = list.epoch === epoch && now() - list.at < (adapter.commandsCacheMaxAgeMs ?? Infinity)
        if (mount || wasUnanswered || isFresh) return storedAnswer(catalog, true)
      }
      const running = runningRefresh(adapter, cwd)
      if (running) return running
      if (mount && !force && wasUnanswered) return { commands: [], resolved: false }
      if (isNeverProbed(adapter) || validity.stampOf(adapter).path === null) return storedAnswer(catalog, true)
      const isBlocked = validity.isProbingBlocked(adapter) || !(await ground.mayRunCodeOf(resolve(homedir(), cwd)))
      if (isBlocked) return storedAnswer(catalog, false)
      return runningRefresh(adapter, cwd) ?? refresh(adapter, cwd, board())
    },
  }
}
