/*
 * Turns one notification about a child session into beats for the chat of its root session. The
 * first beat links the child to its parent, and at most one more follows: the child's end, or an
 * update that is passed on under the root's id with the child marked in `_meta`.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { HostBeat } from '../members/chat.ts'

/** A method that was never seen: version 1.19 tells a chat nothing of its child sessions. */
export const childSessionMethod = 'opencode/session/child_update'

const childMark = 'opencode/child-session'

const ends = new Map<unknown, 'completed' | 'failed' | 'cancelled'>([
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['interrupted', 'cancelled'],
  ['cancelled', 'cancelled'],
])

export function readChildSessionEvent(params: unknown): HostBeat[] {
  const event = recordOf(params) ?? {}
  const { rootSessionId: sessionId, parentSessionId } = event
  const childSessionId = textOf(event.childSessionId)
  if (!isText(sessionId) || !isText(parentSessionId) || !childSessionId) return []
  const beats: HostBeat[] = [
    { type: 'subagent-link', sessionId, signal: { kind: 'marked-child', childSessionId, parentSessionId } },
  ]
  // A status that `ends` doesn't list adds no beat, so the link stands alone.
  const end = event.type === 'status' ? ends.get(event.status) : undefined
  if (end) beats.push({ type: 'subagent-link', sessionId, signal: { kind: 'marked-ended', childSessionId, end } })
  const update = event.type === 'update' ? recordOf(event.update) : undefined
  if (isText(update?.sessionUpdate)) {
    // The update's own `_meta` is spread last, so a mark that it already carries wins over this
    // one.
    const _meta = { [childMark]: { id: childSessionId, parentID: parentSessionId }, ...recordOf(update._meta) }
    beats.push({ type: 'session-update', notification: { sessionId, update: { ...update, _meta } } })
  }
  return beats
}
