import { limitContinuePrompt } from '#backend/agents/sessions/chat/turn/usage-limits.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { assertMayStart } from '../ownership.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { SessionClosedError } from '../session-errors.ts'
import type { FirstPrompt } from '../start/first-prompt.ts'
import { noteSignInRecovered } from '../start/recovered-sign-in.ts'
import { launchResumed } from '../start/resume-launch.ts'
import { bindTerminalConversation } from '../stream/bind-terminal-conversation.ts'
import { startCatchUp } from './catch-up.ts'
import { runsInTerminal } from './resumable.ts'
import { isSwitchingStrategy, putStrategyBack } from './strategy-mark.ts'

export interface ReconnectOptions {
  /** A prompt asks for it, not a person. */
  lazyStart?: boolean
  fromAuthRecovery?: boolean
  /** Begins a new conversation. */
  startFresh?: boolean
  /** Brings the worktree up to date meanwhile. */
  catchUp?: { fetchIntent: unknown }
  /** An agent in a terminal goes on at once with what a usage limit cut off. */
  carryLimitContinue?: boolean
  firstPrompt?: FirstPrompt
  /** Whoever wants the session to end from here on must find no agent that is started after that. */
  stops?: StopWatch
}

export interface ReconnectResult {
  sessionId: string
  firstPromptDelivered?: boolean
}

/** Every reconnect is asked for here. One that is under way is shared. */
export async function requestReconnect(
  context: ManagerContext,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { operations } = context
  assertMayStart(context, id)
  const pending = operations.pending(id, 'reconnect') ?? operations.pending(id, 'reconnect-request')
  if (pending) return pending as Promise<ReconnectResult>
  // They were meant for the account that the session is about to leave.
  const wanted = operations.gate.has(id, 'move') ? undefined : overrides
  const stops = operations.watchStops(id)
  const request = operations.gate.run(id, 'reconnect', () => reconnectNow(context, id, wanted, { ...options, stops }))
  const release = operations.track(id, 'reconnect-request', request)
  return request.finally(() => {
    release()
    stops.release()
  })
}

/** The reconnect itself, for callers that hold the session's gate. */
export async function reconnectNow(
  context: ManagerContext,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  await context.operations.whenSettled(id, ['stop'])
  assertMayStart(context, id)
  return joinReconnect(context, id, () => reconnect(context, id, overrides, options))
}

/** Whatever brings a session back to an agent goes through here: while one such run is under way, the next one joins it. */
export function joinReconnect(
  { operations }: ManagerContext,
  id: string,
  reconnect: () => Promise<ReconnectResult>,
): Promise<ReconnectResult> {
  const pending = operations.pending(id, 'reconnect') as Promise<ReconnectResult> | undefined
  if (pending) return pending
  const started = reconnect()
  const release = operations.track(id, 'reconnect', started)
  return started.finally(release)
}

async function reconnect(
  context: ManagerContext,
  id: string,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { db, live, memory } = context
  const row = db.getSessionMetadata(id)
  if (row?.archived) throw new SessionClosedError()
  const error = memory.spawnErrors.get(id) ?? live.get(id)?.session.lastError
  const wasSignedOut = !options.fromAuthRecovery && error?.code === 'auth_failed'
  const isSwitching = row !== undefined && !options.startFresh && isSwitchingStrategy(context, row)
  const continuation =
    options.carryLimitContinue && row && runsInTerminal(context, row)
      ? { prompt: limitContinuePrompt, options: { limitContinue: true, resetWait: true } }
      : undefined
  const catchUp = row && options.catchUp && startCatchUp(context, row, options.catchUp, 'before-resume')
  let result: ReconnectResult
  try {
    result = await launchResumed(context, id, overrides, { firstPrompt: continuation, ...options })
  } catch (err) {
    catchUp?.abandon()
    if (isSwitching) putStrategyBack(context, row)
    throw err
  }
  if (row?.strategySwitchFrom) db.setSessionStrategySwitchFrom(id, null)
  takeBackFromHooks(context, id)
  if (row && wasSignedOut) noteSignInRecovered(context, row.adapterId, row.accountId)
  return result
}

/** The conversation may have gone on outside of Orvane meanwhile; from here on it is the session's own again. */
function takeBackFromHooks(context: ManagerContext, id: string): void {
  const { live, logger, observed, operations } = context
  try {
    if (operations.isDeleted(id) || !live.has(id) || !observed.releaseToAgent(id)) return
    const terminal = live.terminal.get(id)
    const conversationId = terminal?.platformSessionId
    if (!terminal || !conversationId) return
    const { adapterId, worktreePath, accountId, state } = terminal
    const place = { id, adapterId, conversationId, worktreePath, accountId, state }
    bindTerminalConversation(context, { ...place, newProcess: true, resumedByFreshLaunch: true })
  } catch (err) {
    logger.warn('failed to hand a reconnected conversation back from the hook tracker', { sessionId: id, err })
  }
}
