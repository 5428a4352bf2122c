import { limitContinuePrompt } from '#backend/agents/sessions/chat/turn/usage-limits.ts'
import type { ReconnectResult } from '#common/session/session-requests.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { joinReconnect } from '../registry/join-reconnect.ts'
import { assertMayStart } from '../registry/ownership.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { SessionClosedError } from '../session-errors.ts'
import { startCatchUp } from './catch-up.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'
import { releaseSignInBlocks } from './recovered-sign-in.ts'
import { launchResumed } from './resume-launch.ts'
import { isSwitchingStrategy, putStrategyBack } from './strategy-mark.ts'

export interface ReconnectOptions {
  /** A prompt asks for the reconnect, and not a person. */
  lazyStart?: boolean
  fromAuthRecovery?: boolean
  /** The agent begins a new conversation. */
  startFresh?: boolean
  /** The worktree is brought up to date meanwhile. */
  catchUp?: { fetchIntent: unknown }
  /** An agent in a terminal goes on at once with what a usage limit has cut off. */
  carryLimitContinue?: boolean
  firstPrompt?: OutgoingPrompt
  /** Tells whether somebody has wanted the session to end since the request: then no agent may be started any more. */
  stops?: StopWatch
}

/** Reconnects a session; every request comes in here. One that is under way is shared. */
export async function requestReconnect(
  room: ReconnectingRoom,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { operations } = room
  assertMayStart(room, id)
  const pending = operations.pending(id, 'reconnect') ?? operations.pending(id, 'reconnect-request')
  if (pending) return pending as Promise<ReconnectResult>
  // The overrides were meant for the account that the session is about to leave.
  const wanted = operations.gate.has(id, 'move') ? undefined : overrides
  const stops = operations.watchStops(id)
  const request = operations.gate.run(id, 'reconnect', () => reconnectNow(room, id, wanted, { ...options, stops }))
  const release = operations.track(id, 'reconnect-request', request)
  return request.finally(() => {
    release()
    stops.release()
  })
}

/** Reconnects the session, for callers that hold its gate. */
export async function reconnectNow(
  room: ReconnectingRoom,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  await room.operations.whenSettled(id, ['stop'])
  assertMayStart(room, id)
  return joinReconnect(room, id, () => reconnect(room, id, overrides, options))
}

async function reconnect(
  room: ReconnectingRoom,
  id: string,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions,
): Promise<ReconnectResult> {
  const { db, live, records } = room
  const row = db.getSessionMetadata(id)
  if (row?.archived) throw new SessionClosedError()
  const error = records.launchFailureOf(id) ?? live.get(id)?.session.lastError
  const wasSignedOut = !options.fromAuthRecovery && error?.code === 'auth_failed'
  const isSwitching = row !== undefined && !options.startFresh && isSwitchingStrategy(room, row)
  const continuation =
    options.carryLimitContinue && row && runsInTerminal(room, row)
      ? { text: limitContinuePrompt, limitContinue: true, resetWait: true }
      : undefined
  const catchUp = row && options.catchUp && startCatchUp(room, row, options.catchUp, 'before-resume')
  let result: ReconnectResult
  try {
    result = await launchResumed(room, id, overrides, { firstPrompt: continuation, ...options })
  } catch (err) {
    catchUp?.abandon()
    if (isSwitching) putStrategyBack(room, row)
    throw err
  }
  if (row?.strategySwitchFrom) db.setSessionStrategySwitchFrom(id, null)
  takeBackFromHooks(room, id)
  if (row && wasSignedOut) noteSignInRecovered(room, row.adapterId, row.accountId)
  return result
}

/** Takes the conversation back from those who follow outside ones, where it may have gone on meanwhile. */
function takeBackFromHooks({ live, logger, observed, operations, stream }: ReconnectingRoom, id: string): void {
  try {
    if (operations.isDeleted(id) || !live.has(id) || !observed.releaseToAgent(id)) return
    const terminal = live.terminal.get(id)
    const conversationId = terminal?.platformSessionId
    if (!terminal || !conversationId) return
    const { adapterId, worktreePath, accountId, state } = terminal
    const place = { id, adapterId, conversationId, worktreePath, accountId, state }
    stream.bindTerminalConversation({ ...place, newProcess: true, resumedByFreshLaunch: true })
  } catch (err) {
    logger.warn('failed to hand a reconnected conversation back from the hook tracker', { sessionId: id, err })
  }
}

/** Starts the sessions that rest on a missing sign-in, because their account is signed in again. */
export function noteSignInRecovered(room: ReconnectingRoom, adapterId: string, accountId: string | null): void {
  const { logger, records, roster } = room
  for (const id of releaseSignInBlocks(room, adapterId, accountId)) {
    records.setAuthRecovered(id, true)
    requestReconnect(room, id, undefined, { fromAuthRecovery: true }).catch((err: unknown) => {
      records.setAuthRecovered(id, false)
      logger.warn('auth recovered: respawn failed', { sessionId: id, err })
      roster.requestSessionsChanged()
    })
  }
}
