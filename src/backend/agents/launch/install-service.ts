/*
 * Turns the adapter map into the list of agents that pages show, and wires up the parts that
 * install, upgrade and update-check them. A list is built on demand from the program lookup, the
 * settings and the running installs, then compared as text with the last one announced, so that
 * listeners hear only of differences. Settings changes and the start and end of a mutation lead
 * into that same comparison. A fresh detection first renews the search path and drops cached
 * answers, and only then describes the agents. The settings listener stays attached until the
 * service is disposed of.
 */
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { StrategyModeLevels } from '#backend/agents/adapters/members/management.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { agentSettingPrefix } from '#contract/settings/agent-keys.ts'
import {
  requireAdapter,
  type AgentAdapter,
  type AgentAdapterId,
  type Environment,
  type GetAdapterMap,
} from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { refreshWindowsPath } from '#backend/foundation/processes/windows-path.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { BegunWorkStore } from '#backend/storage/tables/begun-work.ts'
import { readAgentSettings } from './agent-settings.ts'
import type { LoginShell } from './discovery/login-shell.ts'
import { joinPath, type AgentPrograms } from './discovery/program-lookup.ts'
import type { ProgramVersions } from './discovery/program-versions.ts'
import { createAdapterMutations, type AdapterMutations } from './install/adapter-mutations.ts'
import { createAdapterUpdates, type AdapterUpdates } from './install/adapter-updates.ts'
import { createPackageRegistry, type PackageRegistry } from './install/package-registry.ts'
import { createUsableInstallers } from './install/usable-installers.ts'
import { describeTerminalSupport } from './terminal-support.ts'

/** Knows which agents there are and which of their programs are installed; installs and upgrades them. */
export interface AdapterInstallService
  extends AdapterMutations, Pick<AdapterUpdates, 'listAdapterUpdates' | 'dismissAdapterUpdateNotice'> {
  registry: PackageRegistry
  listAdapters(): Promise<AgentListEntry[]>
  /** Announces the list of agents if it has changed. */
  announceAdapters(): Promise<unknown>
  /** Looks for the agent's program afresh, after a start found none. */
  redetectAdapter(adapterId: AgentAdapterId): Promise<void>
  /** Looks for the programs of all agents afresh, and answers the new list. */
  detectAdapters(): Promise<AgentListEntry[]>
  dispose(): void
}

export interface AdapterInstallServiceOptions {
  getAdapterMap: GetAdapterMap
  programs: AgentPrograms
  loginShell: Pick<LoginShell, 'environment'>
  versions: ProgramVersions
  db: Pick<AppDatabase, 'getSetting' | 'getSettingParsed' | 'setSetting' | keyof BegunWorkStore>
  env: NodeJS.ProcessEnv
  fetch: (url: string, init: RequestInit) => Promise<Response>
  events: BackendEventEmitter
  logger: ScopedLogger
}

/** Makes the service, which announces `adapters-changed` with the whole list whenever that has changed. */
export function createAdapterInstallService({
  getAdapterMap,
  programs,
  loginShell,
  versions,
  db,
  env,
  fetch,
  events,
  logger,
}: AdapterInstallServiceOptions): AdapterInstallService {
  // The JSON text of the last list announced. It starts undefined, which equals no text, so the
  // first comparison emits.
  let announced: string | undefined
  // Installers find a package manager wherever Orvane would.
  const envOf = () =>
    ({ ...env, [env.Path === undefined ? 'PATH' : 'Path']: joinPath(programs.searchedFolders()) }) as Environment
  const installers = createUsableInstallers(envOf)
  const registry = createPackageRegistry({ findNpm: () => programs.find('npm'), envOf, fetch })
  const updates = createAdapterUpdates({ getAdapterMap, programs, versions, registry, db, events, logger })

  async function describe(adapter: AgentAdapter): Promise<AgentListEntry> {
    const { id, fixedLevel, modeLevels, name, planReview } = adapter
    const installed = programs.isInstalled(adapter)
    const terminal = describeTerminalSupport(adapter, {
      version: await terminalVersion(adapter),
      hooksActive: adapter.hooks?.nativeHooks !== undefined,
    })
    // Optional keys are left out rather than set to false or undefined, so an absent `installing`
    // means no install is running. `isSought` appears only while the login shell's environment is
    // pending, when a missing program may still turn up. Terminal mode levels fall back to the
    // general ones if the adapter has none of its own.
    return {
      id,
      name,
      enabled: readAgentSettings(db, id).enabled,
      installed,
      ...(!installed && loginShell.environment().is === 'pending' && { isSought: true as const }),
      ...(mutations.isInstalling(id) && { installing: true }),
      ...(await installers.describe(adapter)),
      ...(terminal && { terminal }),
      supportsMultiAccount: adapter.supportsMultiAccount === true,
      supportsSharedHistory: adapter.supportsSharedHistory === true,
      sharesHistoryInPlace: adapter.homeLayout?.sharedHistoryInPlace === true,
      hasMovableHome: adapter.homeLayout !== undefined,
      supportsUsage: Boolean(adapter.fetchUsage),
      supportsRewind: Boolean(adapter.forkAtMessage),
      ...(adapter.subagentRelay && { supportsSubagentMessages: true }),
      ...(planReview && { planReview }),
      ...(modeLevels && {
        modeLevels: { acp: levelsIn(modeLevels), terminal: levelsIn(modeLevels.terminal ?? modeLevels) },
      }),
      ...(fixedLevel && { fixedLevel }),
    }
  }

  /**
   * The version of an agent's program, if that matters to its terminal members. Others aren't asked: a program may do
   * anything when it is started.
   */
  async function terminalVersion(adapter: AgentAdapter): Promise<string | null> {
    // An adapter with neither a gate nor terminal capabilities returns here, before its program
    // could be started by the version probe.
    if (!adapter.terminalVersionGate && !adapter.terminalCapabilities) return null
    const { path } = programs.stamp(adapter)
    return path === null ? null : versions.probeProgramVersion(path)
  }

  async function listAdapters() {
    await programs.soon()
    // The agents are described in parallel but keep the order of the map. If describing one of
    // them rejects, the whole list rejects.
    return Promise.all([...getAdapterMap().values()].map(describe))
  }

  async function announceChange(): Promise<AgentListEntry[]> {
    const list = await listAdapters()
    const text = JSON.stringify(list)
    if (text !== announced) events.emit('adapters-changed', list)
    announced = text
    return list
  }

  async function detectAdapters() {
    await refreshWindowsPath(logger, env)
    // The lookup must follow the path refresh, and both caches must be emptied before announcing,
    // because describing an agent reads from them. Otherwise a new program could be listed with
    // its predecessor's version.
    await programs.refresh()
    versions.forget()
    installers.forget()
    return announceChange()
  }

  // Failures end in the log, which is why callers may leave this promise unawaited.
  const announceAdapters = () =>
    announceChange().catch((err: unknown) => logger.warn('failed to list the agents after a change', { err }))
  const onSettings = (settings: readonly { key: string }[]) => {
    if (settings.some(({ key }) => key === customAgentsKey || key.startsWith(agentSettingPrefix)))
      void announceAdapters()
  }
  // The handler is kept in a constant because `dispose` has to pass the same function to detach
  // it.
  events.on('settings-changed', onSettings)

  async function rediscover() {
    // Also when the list reads the same: the program behind it is another one.
    announced = undefined
    await detectAdapters()
  }

  // Made last, since it needs `rediscover` and `announceAdapters`. `describe` refers to
  // `mutations` too, but only when it is called, by which time the constant is set.
  const mutations = createAdapterMutations({
    getAdapterMap,
    programs,
    updates,
    db,
    events,
    logger,
    envOf,
    rediscover,
    announceAdapters,
  })

  return {
    ...mutations,
    listAdapterUpdates: updates.listAdapterUpdates,
    dismissAdapterUpdateNotice: updates.dismissAdapterUpdateNotice,
    registry,
    listAdapters,
    announceAdapters,
    detectAdapters,
    // The id is checked before anything is searched. The search itself covers all agents, so
    // others that have appeared meanwhile are announced as well.
    async redetectAdapter(adapterId) {
      requireAdapter(getAdapterMap(), adapterId)
      await detectAdapters()
    },
    // Running installs are not stopped by this; that takes `cancelAllMutations`.
    dispose() {
      events.off('settings-changed', onSettings)
      updates.dispose()
    },
  }
}

/**
 * Modes without a level are dropped: if `plan` has a level and `custom` has none, only `plan` is
 * in the result.
 */
const levelsIn = ({ modes }: StrategyModeLevels): Record<string, PermissionLevel> =>
  Object.fromEntries(Object.entries(modes).flatMap(([id, { level }]) => (level ? [[id, level]] : [])))
