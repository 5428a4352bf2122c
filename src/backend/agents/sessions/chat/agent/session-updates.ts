/*
 * Turns the agent's notifications into updates and beats for the session. An update is sanitized,
 * then either read as beats or linked by subagentLinks and handed to takeSessionUpdate. A beat can
 * itself carry an update, which goes back through handleSessionUpdate, so the two paths call each
 * other.
 */
import { sanitizeSessionUpdate } from '#backend/agents/sessions/content/sanitize-update.ts'
import { isRecord, textOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { HostBeat } from '#backend/agents/adapters/members/chat.ts'
import { parseSessionAnnouncement } from '#backend/agents/sessions/acp/session-announcement.ts'
import type { ChatSession } from '../state.ts'
import { readHostBeats } from '../work/extensions.ts'
import { applyHostBeat } from '../work/host-beats.ts'
import { takeSessionUpdate } from './apply-update.ts'

/** Handles a `session/update` as the agent sent it. */
export function handleSessionUpdate(session: ChatSession, params: JsonRecord): void {
  const message = sanitizeSessionUpdate({ method: 'session/update', params }, session.logger)
  // Sanitizing can give the message another method, and it then takes the path for extensions.
  if (message.method !== 'session/update') return handleExtensionNotification(session, message.method, params)
  const { sessionId, update } = params
  if (!isRecord(update) || !textOf(update.sessionUpdate)) {
    session.logger.warn('the agent sent an update without a kind')
    return
  }
  // One time for all updates and beats that come of this notification.
  const at = Date.now()
  const announced = update.sessionUpdate === 'subagent_update' ? parseSessionAnnouncement(params) : undefined
  const beats = announced ?? session.acpExtensions.readChildUpdate?.(params) ?? []
  // An announcement counts even when it holds no beats; the adapter's reader counts only when it
  // found some.
  if (announced || beats.length > 0) return applyHostBeats(session, beats, at)
  const { before, update: own } = session.subagentLinks.ingest(
    { sessionId: String(sessionId), update: update as unknown as AcpSessionUpdate },
    { rootSessionId: session.acpSessionId },
  )
  // What the linking puts in front is taken first. The update itself may be absent, and then only
  // those are taken.
  for (const linked of own ? [...before, own] : before) takeSessionUpdate(session, linked, at)
}

/** Handles a notification beyond the protocol, which may carry updates too. */
export function handleExtensionNotification(session: ChatSession, method: string, params: JsonRecord): void {
  applyHostBeats(session, readHostBeats(session, method, params), Date.now())
}

function applyHostBeats(session: ChatSession, beats: HostBeat[], at: number): void {
  for (const beat of beats) {
    if (beat.type === 'session-update') handleSessionUpdate(session, recordOf(beat.notification) ?? {})
    else applyHostBeat(session, beat, at)
  }
}
