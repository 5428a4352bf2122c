import { isBusy } from '#common/session/state.ts'
import { capLaunchPicks } from '#backend/agents/launch/caps/org-policy.ts'
import { mergeLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import {
  findModelOption,
  findModeOption,
  modelIdsOf,
  offers,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { allow } from './grace.ts'
import { noteStopTime } from './stop-times.ts'
import type { StoppingRoom } from './stopping-room.ts'

/** Stops a chat. False when another object took the session over meanwhile. */
export async function stopChat(room: StoppingRoom, session: AcpAgentSession, stop: StopContext): Promise<boolean> {
  const { grace, hurried, deliberate, keepsQueue, fence } = stop
  const { db, live, logger, operations, stream, times } = room
  const { id } = session
  if (grace && isBusy(session.state)) {
    // The queue must not give the agent another prompt once this turn is over.
    session.stopRequested = true
    const turn = session.inFlightPrompt
    using end = stream.watchSession(session, () => !isBusy(session.state) || session.inFlightPrompt !== turn)
    session.cancel().catch((err: unknown) => logger.warn('cancel before stop failed', { sessionId: id, err }))
    await allow(times.cancelGraceMs, hurried, end.met)
  }
  if (!operations.owns(id, session)) return false

  if (session.state === 'spawning') operations.fence.hold(id, fence)
  else keepPicks(room, session)
  try {
    stream.persistSession(session.toRecord(), deliberate ? { rememberState: 'terminated' } : {})
  } catch (err) {
    logger.error('persistSession on stop failed', { sessionId: id, err })
  }
  await session.terminate({ immediate: stop.forceRequested(), retainQueue: keepsQueue })
  noteStopTime(room, id, deliberate)
  if (!operations.owns(id, session)) return true
  // Whatever it showed while it ended has stored its state of then.
  if (deliberate) db.updateSessionMetadata(id, { lastState: 'terminated' })
  live.acp.delete(id)
  return true
}

/** Stores what the user set while the agent ran, so that it holds for the next one. */
export function keepPicks({ db, launching }: StoppingRoom, session: AcpAgentSession): void {
  if (!session.ready) return
  const stored = db.getSessionMetadata(session.id)?.overrides
  const active = launching.organisation.activePolicy()
  // A mode above the cap, once stored, would refuse the next start.
  const picks = capLaunchPicks({
    adapter: session.initializedAdapter,
    strategy: 'acp',
    picks: picksOf(session),
    stored,
    active,
  })
  const overrides = mergeLaunchOverrides(withoutUndonePicks(stored, session), picks)
  if (overrides || stored) db.updateSessionMetadata(session.id, { overrides: overrides ?? null })
}

/**
 * The stored picks, without those that no longer hold: the agent may have gone back to its own default since, as by a
 * command in the conversation.
 */
function withoutUndonePicks(
  stored: LaunchOverrides | undefined,
  session: AcpAgentSession,
): LaunchOverrides | undefined {
  if (!stored) return undefined
  const snapshot = session.getCapabilitiesSnapshot()
  const { availableModes, configOptions, currentModeId, currentModelId, agentDefaultConfigValues: defaults } = snapshot
  const { modeId, modelId, configOverrides = {}, ...others } = stored
  // What this agent doesn't offer was picked for another way to run.
  const isModeUndone =
    modeId !== currentModeId &&
    currentModeId === snapshot.agentDefaultModeId &&
    availableModes.some(({ id }) => id === modeId)
  const isModelUndone =
    modelId !== currentModelId &&
    currentModelId === snapshot.agentDefaultModelId &&
    modelIdsOf(configOptions).some((id) => id === modelId)
  const isUndone = ([id, value]: [string, OptionValue]) => {
    const option = configOptions.find((each) => each.id === id)
    if (!option || option.currentValue === value || option.currentValue !== defaults[id]) return false
    return option.type === 'boolean' || offers(option, value)
  }
  return {
    ...others,
    ...(modeId && !isModeUndone && { modeId }),
    ...(modelId && !isModelUndone && { modelId }),
    configOverrides: Object.fromEntries(Object.entries(configOverrides).filter((entry) => !isUndone(entry))),
  }
}

function picksOf(session: AcpAgentSession): LaunchOverrides {
  const snapshot = session.getCapabilitiesSnapshot()
  const { configOptions, currentModeId, currentModelId, agentDefaultConfigValues: defaults } = snapshot
  const named = [findModelOption(configOptions), findModeOption(configOptions)]
  const changed = configOptions.filter(
    (option) => !named.includes(option) && option.id in defaults && option.currentValue !== defaults[option.id],
  )
  return {
    ...(currentModelId !== snapshot.agentDefaultModelId && { modelId: currentModelId }),
    ...(currentModeId !== snapshot.agentDefaultModeId && { modeId: currentModeId }),
    configOverrides: Object.fromEntries(changed.map(({ id, currentValue }) => [id, currentValue])),
  }
}
