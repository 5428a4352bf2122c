import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import { effectiveStrategy, offeredStrategies } from '#backend/agents/adapters/strategies.ts'
import { isBusy } from '#backend/agents/sessions/chat/stream.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ManagerContext } from '../manager-context.ts'
import {
  SessionBusyError,
  SessionClosedError,
  SessionNotFoundError,
  SessionStillRunningError,
  StrategySwitchUnavailableError,
} from '../session-errors.ts'
import { stop } from '../stopping/stop-session.ts'
import { hasUnconfirmedStop } from '../stopping/unconfirmed-stops.ts'
import { requestReconnect } from './reconnect-session.ts'

export interface StrategySwitchOptions {
  /** Cuts off what the agent does. */
  stopLiveWork?: boolean
  /** Off: the session keeps resting, and resumes the new way. */
  start?: boolean
}

/** Goes on with a session as a chat, or as the agent's own program in a terminal. */
export async function switchSessionStrategy(
  context: ManagerContext,
  id: string,
  strategy: SessionStrategy,
  { stopLiveWork = false, start = true }: StrategySwitchOptions = {},
): Promise<{ sessionId: string }> {
  const { live } = context
  const session = live.get(id)?.session
  const stopped = session !== undefined && start
  if (stopped) {
    if (!stopLiveWork && isBusy(session.state)) throw new SessionBusyError()
    await stop(context, id, { announce: false })
  }
  await chooseStrategy(context, id, strategy, stopped)
  if (!start) return { sessionId: id }
  try {
    return { sessionId: (await requestReconnect(context, id)).sessionId }
  } catch (err) {
    const detail = errorMessage(err)
    throw new StrategySwitchUnavailableError({ reason: 'launch-failed', detail, stopped })
  }
}

/** How a resting session resumes from now on. */
async function chooseStrategy(
  context: ManagerContext,
  id: string,
  strategy: SessionStrategy,
  stopped: boolean,
): Promise<void> {
  const { db, launching, roster } = context
  const before = requireResting(context, id)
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
  if (needsTranscript && !(await locateTranscript(adapter, before))) refuse('history-missing')
  requireResting(context, id)
  db.updateSessionMetadata(id, { strategy, strategySwitchFrom: strategy === current ? null : current })
  roster.requestSessionsChanged()
}

function requireResting(context: ManagerContext, id: string): SessionMetadata {
  const { db, live, operations } = context
  if (operations.isDeleted(id)) throw new SessionClosedError()
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  if (live.has(id) || hasUnconfirmedStop(row)) throw new SessionStillRunningError()
  return row
}
