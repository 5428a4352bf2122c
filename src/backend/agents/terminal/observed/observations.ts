/*
 * Merges what the program reports into `run.observed` and lets the rest of the session follow from
 * it. A reading is merged first; then the status fact, the folder's placement and changes of mode
 * or effort are handled, the state is committed if it differs, and new rate limits are passed on.
 * A mode from elsewhere and a separately read cost enter the same record. Two steps run
 * asynchronously, so each checks afterwards that its result still fits the session.
 */
import { isDeepStrictEqual } from 'node:util'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { FeedObservation } from '#backend/agents/adapters/members/transcripts.ts'
import { isFreeOnlyInChat } from '#backend/agents/launch/caps/levels.ts'
import { findEffortOption } from '#backend/agents/launch/caps/target-effort.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { fitOverridesToCatalog } from '#common/agents/selection/fit-overrides.ts'
import { takeStatusLineConversation } from '../binding/conversations.ts'
import { releaseStartGateSoon } from '../input/start-gate.ts'
import { commitTerminalState } from '../states/commit.ts'
import { noteStatusLineReading } from '../states/hook-silence.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { noteStatusFact } from './session-facts.ts'
import { decideCliSettingAdoption, type CliSetting } from './setting-adoption.ts'

/** Takes what the program says of itself, in its status line or its transcript. */
export function recordObservation(session: TerminalSession, observation: FeedObservation, isStatusLine = false): void {
  const { adapter, accountId, run, services } = session
  const { agentsKilledAt, conversation, ...reading } = observation
  const before = run.observed
  // A transcript also tells what earlier processes ran with.
  const isCurrent = isStatusLine || (reading.settingsObservedAt ?? 0) >= run.startedAt
  // Once this process has reported a mode, an older one from the transcript must not replace it.
  // `withoutUndefined` below then drops the field, and the known mode stays.
  if (!isCurrent && run.launchReports.mode) reading.modeId = undefined
  if (reading.modeId && reading.modeId !== before.modeId) {
    services.terminals.saveAgentRecovery(run.terminalId, { modeId: reading.modeId })
  }
  // A kill noted before the current turn opened says nothing of the agents that this turn started.
  if (agentsKilledAt !== undefined && agentsKilledAt >= run.turnOpenedAt) endHoldingAgents(session)
  // Fields missing from a reading keep their last value. The new object leaves `before` intact for
  // the comparisons below.
  run.observed = { ...before, ...withoutUndefined(reading) }
  noteStatusFact(session)
  // Not awaited: the placement comes later and commits the state itself.
  if (reading.cwd !== undefined && reading.cwd !== before.cwd) void placeFolder(session, reading.cwd)

  if (isCurrent) {
    adoptCliSetting(session, 'effort', reading.effortId)
    adoptCliSetting(session, 'mode', reading.modeId)
  }
  if (isStatusLine) {
    if (conversation) takeStatusLineConversation(session, conversation)
    noteStatusLineReading(session)
    if (adapter.terminalStatusLineTellsReady) releaseStartGateSoon(session)
  }
  if (!isDeepStrictEqual(before, run.observed)) commitTerminalState(session)

  const { rateLimits, rateLimitsObservedAt } = reading
  // The first reading of a process that was found again may be hours old.
  const isNews = before.rateLimits ? !isDeepStrictEqual(before.rateLimits, rateLimits) : run.freshProcess
  if (rateLimits && isNews) {
    const at = (run.observed.rateLimitsObservedAt = rateLimitsObservedAt ?? Date.now())
    services.launching.quotaHolds.ingestObservedRateLimits(adapter.id, accountId, rateLimits, at, session.id)
  }
}

function endHoldingAgents({ tracker }: TerminalSession): void {
  // The list is copied first, so that ending tasks can't disturb the walk through the census.
  for (const { taskId, agent } of tracker.census.values().toArray()) if (agent) tracker.taskEnded(taskId)
}

async function placeFolder(session: TerminalSession, folder: string): Promise<void> {
  const { id: sessionId, run, services } = session
  try {
    const placement = await session.placeFolder(folder)
    // The folder may have changed again during the wait. A late result for the earlier one is
    // dropped.
    if (run.observed.cwd !== folder || run.folderPlacement === placement) return
    run.folderPlacement = placement
    commitTerminalState(session)
  } catch (err) {
    services.logger.debug('folder placement not recorded', { sessionId, err })
  }
}

export function noteModeOfProgram(session: TerminalSession, modeId: string): void {
  session.run.observed = { ...session.run.observed, modeId }
  adoptCliSetting(session, 'mode', modeId)
}

/**
 * Notes a mode or an effort that the person has changed inside the program, so that it holds for the session's next
 * launches too.
 */
export function adoptCliSetting(session: TerminalSession, setting: CliSetting, value: string | undefined): void {
  const { id: sessionId, adapter, accountId, run, services, overrides, appliedOverrides: applied } = session
  // Noted ahead of the checks below, so it is kept even when the mode is not adopted.
  if (setting === 'mode' && value && value !== adapter.planReview?.planModeId) run.modeOutsidePlan = value
  if (!value || session.awaitingBackgroundAttach || value === run.launchReports[setting]) return
  if (setting === 'mode' && isFreeOnlyInChat(adapter, value)) return
  const catalog = services.launching.capabilities.cached(adapter.id, accountId)
  // Without a catalog an effort can't be checked, while a mode can still be looked up among the
  // adapter's known ones.
  if (!catalog && setting !== 'mode') return

  const knownModes = (adapter.modeLevels?.terminal ?? adapter.modeLevels)?.modes ?? {}
  const sanitize = (picks: LaunchOverrides): LaunchOverrides => {
    if (catalog) return fitOverridesToCatalog(catalog, picks) ?? {}
    // Clearing an unknown mode makes the decision read back something other than the reported
    // value, which gives `dropped`.
    return Object.hasOwn(knownModes, picks.modeId ?? '') ? picks : { ...picks, modeId: undefined }
  }
  const decision = decideCliSettingAdoption({
    setting,
    value,
    effortOption: catalog && findEffortOption(catalog, applied.modelId ?? null),
    reports: run.launchReports,
    overrides,
    applied,
    sanitize,
    modeArgs: adapter.terminalModeArgs,
  })
  if (decision.kind === 'none') return
  // Stored for dropped and baseline values too, so that the same report repeated is not a change.
  run.launchReports = decision.reports
  if (decision.kind === 'dropped') {
    const fields = { sessionId, setting, value }
    services.logger.info('terminal setting changed in the CLI is not one Orvane knows; not adopted', fields)
  }
  if (decision.kind !== 'adopted') return
  // The running program's choices change even when a different choice is waiting for the next
  // launch. If A runs, B is chosen and the person switches to C, applied becomes C and the stored
  // choice stays B.
  session.appliedOverrides = decision.applied
  if (decision.persist) storeOverrides(session, decision.overrides)
}

/** Stores the session's choices. They apply from the next launch on. */
export function storeOverrides(session: TerminalSession, overrides: LaunchOverrides): void {
  session.overrides = overrides
  session.services.db.updateSessionMetadata(session.id, { overrides: compactLaunchOverrides(overrides) ?? null })
  commitTerminalState(session)
}

export async function readTerminalSessionCost(session: TerminalSession): Promise<void> {
  const { id: sessionId, adapter, run, services, platformSessionId: conversationId } = session
  if (!adapter.terminalSessionCost || !conversationId) return
  // Numbers the read so that a later one outdates it: if read 1 finishes after read 2 has begun, 1
  // no longer equals the counter and its cost is dropped.
  const read = ++run.costReads
  try {
    const cost = await adapter.terminalSessionCost({ sessionId: conversationId, env: run.env })
    const isLatest = read === run.costReads && session.isCurrent && session.platformSessionId === conversationId
    // Carries no time for settings and is not from the status line, so it adopts no mode or
    // effort.
    if (cost && isLatest) recordObservation(session, { cost })
  } catch (err) {
    services.logger.debug('terminal session cost read failed', { sessionId, err })
  }
}
