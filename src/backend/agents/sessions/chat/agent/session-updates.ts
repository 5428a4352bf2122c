import { sanitizeSessionUpdate } from '#backend/agents/sessions/content/sanitize-update.ts'
import { isRecord, textOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'
import { handleChildSessionUpdate, readHostBeats } from '../work/extensions.ts'
import { applyHostBeat } from '../work/host-beats.ts'
import { applySessionUpdate } from './apply-update.ts'

/** Takes a `session/update` as the agent sent it. */
export function handleSessionUpdate(session: ChatSession, params: JsonRecord): void {
  const message = sanitizeSessionUpdate({ method: 'session/update', params }, session.logger)
  if (message.method !== 'session/update') return handleExtensionNotification(session, message.method, params)
  const { sessionId, update } = params
  if (!isRecord(update) || !textOf(update.sessionUpdate)) {
    session.logger.warn('the agent sent an update without a kind')
    return
  }
  const at = Date.now()
  const known = update as unknown as AcpSessionUpdate
  if (session.acpSessionId !== undefined && sessionId !== session.acpSessionId) {
    handleChildSessionUpdate(session, String(sessionId), known, at)
  } else if (session.steeringUpdateBuffer && !session.suppressLoadReplay) {
    session.steeringUpdateBuffer.push({ update: known, at })
    session.transport.persistRecovery()
  } else {
    applySessionUpdate(session, known, at)
  }
}

/** Takes a notification beyond the protocol, which may carry updates too. */
export function handleExtensionNotification(session: ChatSession, method: string, params: JsonRecord): void {
  const at = Date.now()
  for (const beat of readHostBeats(session, method, params)) {
    if (beat.type === 'session-update') handleSessionUpdate(session, recordOf(beat.notification) ?? {})
    else applyHostBeat(session, beat, at)
  }
}
