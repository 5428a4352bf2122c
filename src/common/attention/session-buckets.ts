import { agentStateWord, hasBrokenOff, isRetryPending, isUnread, sessionWaitingKind } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'

/** The most pressing first. */
export const attentionKinds = ['approval', 'permission', 'input', 'errored', 'unread'] as const
export type AttentionKind = (typeof attentionKinds)[number]

/** Why a session needs the person, if it does. */
export function attentionKindOf(record: SessionRecord): AttentionKind | undefined {
  const state = agentStateWord(record)
  if (state === 'waiting') return sessionWaitingKind(record)?.kind ?? 'input'
  if (record.awaitingApproval) return 'approval'
  if (state === 'running' || state === 'starting' || isRetryPending(record)) return undefined
  if (state === 'errored' || hasBrokenOff(record)) return 'errored'
  return isUnread(record) ? 'unread' : undefined
}

/** The session's agent goes on without the person. */
export function isSessionWorking(record: SessionRecord): boolean {
  const state = agentStateWord(record)
  return state === 'running' || state === 'starting' || (isRetryPending(record) && state !== 'waiting')
}

export const sessionBuckets = ['blocked', 'failed', 'unread', 'working'] as const
export type SessionBucket = (typeof sessionBuckets)[number]

const bucketOfKind = {
  approval: 'blocked',
  permission: 'blocked',
  input: 'blocked',
  errored: 'failed',
  unread: 'unread',
} as const satisfies Record<AttentionKind, SessionBucket>

/**
 * The session's bucket. Undefined for one that rests, and for one that somebody else's program runs outside of every
 * task.
 */
export function sessionBucket(record: SessionRecord): SessionBucket | undefined {
  if (record.archived || (record.external && !record.taskId)) return undefined
  const kind = attentionKindOf(record)
  if (kind) return bucketOfKind[kind]
  return isSessionWorking(record) ? 'working' : undefined
}

/** The ids of the sessions in each bucket. */
export type SessionBuckets = Record<SessionBucket, string[]>

export function groupSessionBuckets(records: readonly SessionRecord[]): SessionBuckets {
  const buckets: SessionBuckets = { blocked: [], failed: [], unread: [], working: [] }
  for (const record of records) {
    const bucket = sessionBucket(record)
    if (bucket) buckets[bucket].push(record.id)
  }
  return buckets
}
