import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import { effectiveStrategy, offeredStrategies } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { restoreTranscript } from '../records/stored-conversation.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import {
  SessionClosedError,
  SessionNotFoundError,
  SessionStillRunningError,
  StrategySwitchUnavailableError,
} from '../session-errors.ts'
import { reconnectNow } from './reconnect-session.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'
import { assertAtRest, endAgent, holdForRestart } from './restart-session.ts'

export interface StrategySwitchOptions {
  /** Stops the agent also when it is at work. */
  stopLiveWork?: boolean
  /** Off: the session keeps resting, and resumes the new way when it is started. */
  start?: boolean
}

/** Goes on with a session as a chat, or as the agent's own program in a terminal. */
export async function switchSessionStrategy(
  room: ReconnectingRoom,
  id: string,
  strategy: SessionStrategy,
  { stopLiveWork = false, start = true }: StrategySwitchOptions = {},
): Promise<{ sessionId: string }> {
  if (!start) {
    await chooseStrategy(room, id, strategy, false)
    return { sessionId: id }
  }
  const { live } = room
  const before = live.get(id)?.session
  // A prompt that comes meanwhile would else start the agent the old way.
  return holdForRestart(room, id, async (stops) => {
    const entry = live.get(id)
    // Whoever was asked twice has done it already.
    if (entry && entry.session !== before && entry.kind === strategy) return { sessionId: id }
    if (entry) {
      if (!stopLiveWork) assertAtRest(room, id)
      if (!(await endAgent(room, id, stops))) throw new SessionClosedError()
    }
    const stopped = entry !== undefined
    await chooseStrategy(room, id, strategy, stopped)
    try {
      return { sessionId: (await reconnectNow(room, id, undefined, { stops })).sessionId }
    } catch (err) {
      const detail = errorMessage(err)
      throw new StrategySwitchUnavailableError({ reason: 'launch-failed', detail, stopped })
    }
  })
}

/** Stores how a resting session resumes from now on. */
async function chooseStrategy(
  room: ReconnectingRoom,
  id: string,
  strategy: SessionStrategy,
  stopped: boolean,
): Promise<void> {
  const { db, launching, roster } = room
  const before = requireResting(room, id)
  const adapter = await launching.prepareAgent(before.adapterId, { strategy, accountId: before.accountId })
  const refuse = (reason: 'unsupported' | 'no-task' | 'history-missing') => {
    throw new StrategySwitchUnavailableError({ reason, stopped })
  }
  if (!offeredStrategies(adapter).includes(strategy)) refuse('unsupported')
  if (strategy === 'terminal' && !before.taskId) refuse('no-task')
  const current = before.strategySwitchFrom ?? effectiveStrategy(adapter, before.strategy)
  // Each way reads what the other one has written, where the agent's program keeps it.
  const needsTranscript =
    strategy !== current && before.hasMessages && !adapter.externalTranscripts?.resumeWithoutLocating
  if (needsTranscript) await restoreTranscript(room, before)
  if (needsTranscript && !(await locateTranscript(adapter, before))) refuse('history-missing')
  requireResting(room, id)
  db.updateSessionMetadata(id, { strategy, strategySwitchFrom: strategy === current ? null : current })
  roster.requestSessionsChanged()
}

function requireResting({ db, live, operations }: ReconnectingRoom, id: string): SessionMetadata {
  if (operations.isDeleted(id)) throw new SessionClosedError()
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  if (live.has(id) || hasUnconfirmedStop(row)) throw new SessionStillRunningError()
  return row
}
