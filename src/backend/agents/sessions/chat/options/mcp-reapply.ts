import { mergeLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { isOver } from '#common/session/state.ts'
import { readLegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { conversationParams } from '../agent/open-conversation.ts'
import { runOnPromptChain } from '../queue/prompt-dispatch.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import { within } from '../within.ts'
import { declineMcpReapplyAboveOrgCap } from './organisation-cap.ts'
import { applyOverrides } from './overrides.ts'
import { applyConfigState, applyModes } from './reported-options.ts'

/**
 * Gives the agent changed MCP servers while it runs, between two of its turns, by resuming the conversation that it has
 * open. False when that can't be, and the caller has to start the agent anew. `fallback` is called if that turns out
 * only later.
 */
export function reapplyMcp(session: ChatSession, fallback: () => void): boolean {
  if (!canReapply(session)) return false
  if (declineMcpReapplyAboveOrgCap(session)) return true
  if (session.ready && !isResumable(session) && session.pendingPromptCount === 0) return false
  if (session.mcpReapplyQueued) return true
  session.mcpReapplyQueued = true
  runOnPromptChain(session, () => reapply(session, fallback)).catch((error: unknown) => {
    session.logger.warn('mcp re-apply failed', { sessionId: session.id, error })
  })
  return true
}

/** Whether the agent can take servers while it runs. For one that is just starting this isn't known yet, so it may. */
function canReapply({ ephemeralProbe, state, ready, connection, agentSupportsResume }: ChatSession): boolean {
  if (ephemeralProbe || isOver(state)) return false
  return ready ? connection?.signal.aborted === false && agentSupportsResume : state === 'spawning'
}

/** Whether there is a conversation to resume: agents store it with its first prompt. */
const isResumable = ({ state }: ChatSession) => state !== 'initialized'

async function reapply(session: ChatSession, fallback: () => void): Promise<void> {
  // A session that never gets ready has nothing to take.
  const isReady = await session.readyGate.passed.then(
    () => true,
    () => false,
  )
  session.mcpReapplyQueued = false
  const { connection, acpSessionId: sessionId, limits } = session
  if (!isReady || !connection || sessionId === undefined) return
  if (!canReapply(session) || declineMcpReapplyAboveOrgCap(session)) return
  if (!isResumable(session)) return fallback()

  session.mcpRevision++
  const chosen = currentPicks(session)
  session.mcpReapplyPicks = null
  let pickedMeanwhile: LaunchOverrides | null | undefined
  let answer: JsonRecord | undefined
  try {
    const request = connection.resumeSession({ sessionId, ...conversationParams(session) })
    answer = recordOf(await within(limits.startupRequestMs, 'resumeSession', request))
  } finally {
    pickedMeanwhile = session.mcpReapplyPicks
    session.mcpReapplyPicks = undefined
  }
  session.hostTurn.stopFollowing()
  session.publishedArtifacts.clear()
  applyModes(session, answer?.modes)
  applyConfigState(session, answer?.configOptions, readLegacyModelState(answer?.models))
  const picks = mergeLaunchOverrides(chosen, pickedMeanwhile ?? undefined) ?? {}
  await applyOverrides(session, picks, { phase: 'mcp_reapply', launchPicks: {} })
  session.transport.runSettlement(() => {
    session.transport.persistRecovery()
    if (session.pendingAttention.size > 0) publishState(session)
    else settleUndispatched(session)
  })
}

/** The session's picks that differ from the agent's defaults, to which a resumed conversation may return. */
function currentPicks(session: ChatSession): LaunchOverrides {
  const { currentModelId, currentModeId, configOptions, agentDefaultConfigValues } = session
  const changed = configOptions.filter(
    ({ id, category, currentValue }) =>
      category !== 'model' && category !== 'mode' && currentValue !== agentDefaultConfigValues[id],
  )
  return {
    ...(currentModelId !== session.agentDefaultModelId && { modelId: currentModelId }),
    ...(currentModeId !== session.agentDefaultModeId && { modeId: currentModeId }),
    configOverrides: Object.fromEntries(changed.map(({ id, currentValue }) => [id, currentValue])),
  }
}
