import type {
  CapabilityReadOptions,
  CapabilityView,
  CapabilityWireRecord,
  CatalogReadOptions,
  RepoCommandsAnswer,
} from '#common/agents/capabilities.ts'
import type { AvailableCommand } from '#common/session/acp.ts'
import type { AgentAdapter, AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import { createCapabilityRecords, keepsAccountCatalogs, type AccountView } from './capability-records.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { createDefaultEfforts } from './default-efforts.ts'
import { createLaunchCatalogs } from './launch-catalogs.ts'
import { createModelProbes } from './model-probes.ts'
import { createRepoCommands } from './repo-commands.ts'
import { createSessionObserver, type SessionObserver } from './session-observer.ts'
import { createValidity } from './validity.ts'

/** What agents offer before a session of them runs. An agent that fails never fails a read. */
export interface AdapterCapabilityCache {
  /** What the account is offered, as far as that is known: the agent isn't asked. */
  cached(adapterId: AgentAdapterId, accountId: string | null): CapabilityView | undefined
  /** What an agent offers. Null for an unknown agent, and for one that never answered. */
  getAdapterCapabilities(
    adapterId: AgentAdapterId,
    options?: CapabilityReadOptions,
  ): Promise<CapabilityWireRecord | null>
  /** What an account is offered, once any probe that a start needs has run. Use `recheck` before you refuse a pick. */
  settledAdapterCapabilitiesForAccount(
    adapterId: AgentAdapterId,
    accountId: string | null,
    options?: { recheck?: boolean },
  ): Promise<AccountView | undefined>
  /** The commands that the agent last offered in this folder. */
  cachedCommands(adapterId: AgentAdapterId, cwd: string): AvailableCommand[]
  getRepoCommands(adapterId: AgentAdapterId, cwd: string, options?: CatalogReadOptions): Promise<RepoCommandsAnswer>
  refreshDefaultEffort(adapterId: AgentAdapterId, accountId: string | null, repoId: string | null): Promise<void>
  /**
   * Follows what a session's agent tells. Call it as the agent is launched: the facts are kept for the program and the
   * login of that moment.
   */
  observeSession(session: {
    adapter: AgentAdapter
    accountId: string | null
    repoId: string
    cwd: string
  }): SessionObserver
  /** Begins to probe again after a suspension. */
  resumeProbing(): void
}

export function createAdapterCapabilityCache(ground: CatalogueGround): AdapterCapabilityCache {
  const { db, logger, getAdapterMap, programs, accounts, isAccountUsable } = ground
  const validity = createValidity(ground)
  const launchCatalogs = createLaunchCatalogs(ground, validity)
  const records = createCapabilityRecords(ground, validity, launchCatalogs)
  const models = createModelProbes(ground, validity, records)
  const commands = createRepoCommands(ground, validity)
  const efforts = createDefaultEfforts(ground, validity, commands)

  function scopeOf(adapterId: AgentAdapterId, accountId: string | null | undefined): AgentScope | undefined {
    const adapter = getAdapterMap().get(adapterId)
    const account = accountId === null ? null : accounts.effectiveAccount(adapterId, accountId ?? null)
    return adapter && { adapter, account }
  }

  /** Whether the account can be probed. One that is gone would be taken for the program's own login. */
  const mayProbe = ({ adapter }: AgentScope, accountId: string | null | undefined) =>
    !accountId || !adapter.supportsMultiAccount || isAccountUsable(adapter.id, accountId)

  const probeOrLog = (scope: AgentScope, failure: string) =>
    models.probe(scope).catch((err: unknown) => logger.warn(failure, { adapterId: scope.adapter.id, err }))

  async function refreshLaunchCatalog(scope: AgentScope): Promise<void> {
    try {
      if (await launchCatalogs.refresh(scope)) records.announce(scope.adapter)
    } catch (err) {
      logger.warn('launch catalog refresh failed', { adapterId: scope.adapter.id, err })
    }
  }

  function reprobeIfDue(scope: AgentScope, news: string, failure: string): Promise<void> | undefined {
    const due = validity.isProbingBlocked(scope.adapter) ? undefined : models.reprobeReason(scope)
    if (!due) return undefined
    logger.info(news, { adapterId: scope.adapter.id, ...due })
    return probeOrLog(scope, failure)
  }

  /** Probes the agent if this read needs it. Resolves when the record is as good as the read waits for. */
  async function probeForRead(scope: AgentScope, { force, mount }: CatalogReadOptions): Promise<void> {
    const hasRecord = records.stored(scope.adapter.id) !== undefined
    const isMissing = models.isModelListMissing(scope)
    if (!force && hasRecord && !isMissing) {
      return void reprobeIfDue(scope, 'capability cache: re-probing', 'capability re-probe failed')
    }
    if (!force && models.isSignedOut(scope)) return
    if ((mount || (isMissing && !force)) && models.isInBackOff(scope)) return
    if (force || mount || !hasRecord) await probeOrLog(scope, 'capability probe failed')
    else void probeOrLog(scope, 'capability probe for a missing model list failed')
  }

  return {
    cached(adapterId, accountId) {
      const scope = scopeOf(adapterId, accountId)
      return scope && records.accountView(scope)?.view
    },
    async getAdapterCapabilities(adapterId, { accountId, ...options } = {}) {
      await programs.soon()
      const scope = scopeOf(adapterId, accountId)
      if (!scope) return null
      if (mayProbe(scope, accountId)) {
        void refreshLaunchCatalog(scope)
        await probeForRead(scope, options)
      }
      return db.isClosed() ? null : records.wireRecord(scope.adapter)
    },
    async settledAdapterCapabilitiesForAccount(adapterId, accountId, { recheck } = {}) {
      await programs.soon()
      const scope = scopeOf(adapterId, accountId)
      if (!scope) return undefined
      if (!mayProbe(scope, accountId)) return records.accountView(scope)
      const launchCatalog = refreshLaunchCatalog(scope)
      if (recheck) {
        const news = 'capability cache: re-probing before a refusal'
        await Promise.all([launchCatalog, reprobeIfDue(scope, news, 'capability probe before a refusal failed')])
      } else if (keepsAccountCatalogs(scope.adapter)) {
        const isNeeded = models.isModelListMissing(scope) && !models.isSignedOut(scope) && !models.isInBackOff(scope)
        if (isNeeded) await probeOrLog(scope, 'capability probe before a start failed')
      }
      return db.isClosed() ? undefined : records.accountView(scope)
    },
    cachedCommands(adapterId, cwd) {
      const adapter = getAdapterMap().get(adapterId)
      return adapter ? commands.known(adapter, cwd) : []
    },
    async getRepoCommands(adapterId, cwd, options = {}) {
      await programs.soon()
      const adapter = getAdapterMap().get(adapterId)
      if (!adapter || !cwd) return { commands: [], resolved: true }
      return commands.read(adapter, cwd, options, () => efforts.passengerFor(adapter, cwd))
    },
    async refreshDefaultEffort(adapterId, accountId, repoId) {
      await programs.soon()
      const scope = scopeOf(adapterId, accountId)
      if (scope && mayProbe(scope, accountId)) await efforts.refresh(scope, repoId)
    },
    observeSession({ adapter, accountId, ...place }) {
      const account = accounts.effectiveAccount(adapter.id, accountId)
      // The launch may have laid something over its descriptor; pages are told of the declared one.
      const declared = getAdapterMap().get(adapter.id) ?? adapter
      return createSessionObserver(ground, { validity, records, commands }, { adapter: declared, account, ...place })
    },
    resumeProbing: () => efforts.resumeWaiting(),
  }
}
