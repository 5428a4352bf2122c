import type { ModeLowering } from '#backend/agents/launch/caps/lowering.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SessionNotice } from '#common/session/updates.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate, publishState, runEffect } from '../stream.ts'
import { applyMode } from './apply-mode.ts'
import { findModeOption, findOption, nameOfValue } from '#common/agents/selection/config-options.ts'

/** Keeps a running agent within the freedom that the user's organisation allows, and tells the user of it. */

export async function lowerRunningModeToOrgCap(session: ChatSession, phase: string): Promise<void> {
  const { services, initializedAdapter: adapter, currentModeId } = session
  const lowering = services.organisation.planModeLowering(adapter, currentModeId)
  if (!lowering) return
  const isLowered = lowering.to !== null && (await applyMode(session, lowering.to))
  if (isLowered) notifyModeLowered(session, lowering)
  else notifyModeLoweringFailed(session, lowering, phase)
}

/** Lowers options whose values are permission levels, except those that `skip` names. */
export async function lowerPermissionOptionsToOrgCap(
  session: ChatSession,
  phase: string,
  skip: (optionId: string) => boolean = () => false,
): Promise<void> {
  const { services, initializedAdapter: adapter, configOptions, logger } = session
  for (const { optionId, toValue, lowering } of services.organisation.listOptionsAboveCap(adapter, configOptions)) {
    if (skip(optionId)) continue
    let isLowered = false
    if (toValue !== null) {
      try {
        await session.setConfigOption(optionId, toValue)
        // Some agents answer that all is well and keep what they had.
        isLowered = findOption(session.configOptions, optionId)?.currentValue === toValue
      } catch (err) {
        logger.warn('permission option lowering failed', { err, optionId })
      }
    }
    if (isLowered) notifyModeLowered(session, lowering)
    else notifyModeLoweringFailed(session, lowering, phase)
  }
}

/**
 * Lowers options that the agent has changed while it runs. `previous` is what they were; only what is new is lowered.
 */
export function lowerAgentPermissionsToOrgCap(session: ChatSession, previous: readonly SessionConfigOption[]): void {
  if (!session.ready || session.suppressLoadReplay) return
  const isSettled = (optionId: string) => {
    const valueIn = (options: readonly SessionConfigOption[]) => findOption(options, optionId)?.currentValue
    return session.pendingPicks.has(optionId) || valueIn(previous) === valueIn(session.configOptions)
  }
  // The agent is asked only once what it said is stored.
  runEffect(session, () => {
    lowerPermissionOptionsToOrgCap(session, 'in_session', isSettled).catch((err: unknown) => {
      session.logger.warn('in-session permission lowering failed', { err })
    })
  })
}

/**
 * Declines to give the agent changed MCP servers when that would start it over in a mode that is no longer allowed.
 * True when it was declined.
 */
export function declineMcpReapplyAboveOrgCap(session: ChatSession): boolean {
  const { services, initializedAdapter: adapter, currentModeId } = session
  const lowering = services.organisation.planModeLowering(adapter, currentModeId)
  if (!lowering) return false
  const { orgName: org, level } = lowering
  notify(
    session,
    `${org} allows up to ${level}. MCP changes apply after you switch to ${level} or lower and restart the session.`,
    { kind: 'mcp_reapply_declined_by_org', org, level },
  )
  return true
}

function notifyModeLowered(session: ChatSession, lowering: ModeLowering): void {
  const { adapterName: agent } = session
  const { orgName: org, level } = lowering
  const { from, to } = namesOf(session, lowering)
  publishState(session)
  notify(session, `${org} allows up to ${level}, so ${agent} switched from ${from} to ${to}.`, {
    kind: 'mode_lowered_by_org',
    from,
    to,
    org,
    level,
    agent,
  })
}

function notifyModeLoweringFailed(session: ChatSession, lowering: ModeLowering, phase: string): void {
  const { adapterName: agent, adapterId, callbacks } = session
  const { orgName: org, level, from: fromModeId, to: toModeId } = lowering
  const { from } = namesOf(session, lowering)
  publishState(session)
  notify(
    session,
    `${org} allows up to ${level}, but ${agent} was unable to switch from ${from}. It's still running in ${from}.`,
    { kind: 'mode_lowering_failed_by_org', from, org, level, agent },
  )
  const reason = toModeId === null ? 'no_allowed_mode' : 'rpc_rejected'
  runEffect(session, () =>
    callbacks.onModeLoweringFailed({
      adapterId,
      strategy: 'acp',
      phase,
      reason,
      fromModeId,
      toModeId,
      maxLevel: level,
    }),
  )
}

function namesOf(session: ChatSession, { from, to, names }: ModeLowering): { from: string; to: string } {
  return names ?? { from: modeName(session, from), to: modeName(session, to ?? from) }
}

export function modeName({ availableModes, configOptions }: ChatSession, modeId: string): string {
  return availableModes.find(({ id }) => id === modeId)?.name ?? nameOfValue(findModeOption(configOptions), modeId)
}

function notify(session: ChatSession, message: string, notice: SessionNotice): void {
  emitUpdate(session, { type: 'status', state: session.state, message, notice })
}
