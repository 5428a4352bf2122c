/*
 * Feeds what a running chat learns of its agent back into the stored capabilities, defaults and
 * folder commands. Every note passes through `attempt`, which drops it when the program or login
 * is no longer the one seen when the observer was created, and logs errors instead of throwing
 * them. Option updates are first stripped of the session's own picks, while the defaults of a new
 * conversation are folded in as they come.
 */
import type { AvailableCommand } from '#common/session/acp.ts'
import type { CapabilitiesSnapshot } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import { isSameStamp } from '../discovery/program-lookup.ts'
import type { CapabilityRecords } from './capability-records.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { findOption, isLaunchTimeOption, offers, withValue } from '#common/agents/selection/config-options.ts'
import { foldSessionCapabilities } from './merge-catalogs.ts'
import type { RepoCommands } from './repo-commands.ts'
import type { Validity } from './validity.ts'

/** Takes what the agent of one running chat tells of itself. It never fails. */
export interface SessionObserver {
  /** Notes what the agent does by itself, as a new conversation shows it for which nothing was picked yet. */
  noteDefaults(snapshot: CapabilitiesSnapshot): void
  /**
   * Has no effect until the account has a stored catalogue, since picks could not be told from
   * defaults without one.
   */
  noteOptions(snapshot: CapabilitiesSnapshot): void
  noteCommands(commands: AvailableCommand[]): void
}

export interface ObservedSession extends AgentScope {
  repoId: string
  cwd: string
}

export function createSessionObserver(
  { db, events, logger }: CatalogueGround,
  parts: { validity: Validity; records: CapabilityRecords; commands: RepoCommands },
  session: ObservedSession,
): SessionObserver {
  const { validity, records, commands } = parts
  const { adapter, account, repoId, cwd } = session
  const adapterId = adapter.id
  // Taken once, so the observer must be created when the agent is launched: later notes are
  // measured against this and stored under it.
  const launchedUnder = validity.circumstancesOf(session)

  /** Runs `note` if the agent still stands for the program and the login: it may have outlived either. */
  function attempt(failure: string, note: () => void): void {
    try {
      if (db.isClosed() || validity.isAccountGone(session)) return
      const { stamp, identityHash } = validity.circumstancesOf(session)
      // Only the program and the login are compared, so other changes in the circumstances do not
      // silence a running chat.
      if (isSameStamp(stamp, launchedUnder.stamp) && identityHash === launchedUnder.identityHash) note()
    } catch (err) {
      logger.warn(failure, { adapterId, err })
    }
  }

  // Options that apply only at launch are left out of the stored list. Nothing is saved when
  // folding yields no record.
  function fold(snapshot: CapabilitiesSnapshot): void {
    const configOptions = snapshot.configOptions.filter((option) => !isLaunchTimeOption(option))
    const reading = { ...launchedUnder, account }
    const at = new Date().toISOString()
    const folded = foldSessionCapabilities(
      adapterId,
      records.stored(adapterId),
      { ...snapshot, configOptions },
      reading,
      at,
    )
    if (folded) records.save(adapter, folded)
  }

  function recordAgentDefaults(snapshot: CapabilitiesSnapshot): void {
    const { agentDefaultModelId: defaultModelId = null, agentDefaultModeId: defaultModeId = null } = snapshot
    const values = snapshot.agentDefaultConfigValues
    // An empty set becomes null, so that it counts as nothing told and the next line can return
    // without writing or emitting.
    const defaultConfigValues = Object.keys(values).length > 0 ? values : null
    if (!defaultModelId && !defaultModeId && !defaultConfigValues) return
    const place = { adapterId, accountId: account, repoId: repoId || null }
    db.saveAgentDefaults({ ...place, defaultModelId, defaultModeId, defaultConfigValues })
    events.emit('agent-defaults-changed', { adapterId })
  }

  /**
   * The options without the session's picks: what was picked for one session must not be shown as the default of the
   * next.
   */
  function withoutPicks(snapshot: CapabilitiesSnapshot): CapabilitiesSnapshot | undefined {
    const catalog = records.stored(adapterId)?.accountCatalogs[account ?? '']
    if (!catalog) return undefined
    const known = catalog.configOptionsByModel[snapshot.currentModelId ?? ''] ?? []
    const configOptions = snapshot.configOptions.map((option) => {
      // If the catalogue has "medium" for this model and the user picked "high", "medium" is
      // stored. The agent's own default serves where the catalogue has no value.
      const value = findOption(known, option.id)?.currentValue ?? snapshot.agentDefaultConfigValues[option.id]
      // A remembered value that the option no longer offers is not put back; the option then keeps
      // the value the session reports.
      const isTaken = option.type === 'boolean' ? typeof value === 'boolean' : offers(option, value)
      return isTaken ? withValue(option, value!) : option
    })
    const currentModeId = catalog.currentModeId ?? undefined
    return { ...snapshot, configOptions, currentModeId, agentDefaultModelId: undefined }
  }

  const foldFailure = "a session's capabilities could not be kept"
  return {
    noteDefaults(snapshot) {
      attempt(foldFailure, () => fold(snapshot))
      // A separate attempt, so that a failure to fold the options does not keep the defaults from
      // being saved.
      attempt('saveAgentDefaults failed', () => recordAgentDefaults(snapshot))
    },
    noteOptions: (snapshot) =>
      attempt(foldFailure, () => {
        const unpicked = withoutPicks(snapshot)
        if (unpicked) fold(unpicked)
      }),
    noteCommands: (list) => attempt("a session's commands could not be kept", () => commands.store(adapter, cwd, list)),
  }
}
