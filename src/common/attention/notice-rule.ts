import type { PushIcon } from '#common/remote-access/web-push.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import { isFoundAgain } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy, isResting, type SessionState } from '#common/session/state.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'

export interface NoticeDescriptor {
  category: NotificationKind
  status: PlainMessageKey
  icon: PushIcon
}

export const descriptors = {
  permission: { category: 'permissions', status: 'notification.permission.title', icon: 'shield' },
  question: { category: 'questions', status: 'notification.question.title', icon: 'question' },
  plan: { category: 'questions', status: 'notification.plan.title', icon: 'plan' },
  auth: { category: 'questions', status: 'notification.program.title.auth', icon: 'key' },
  waiting: { category: 'questions', status: 'notification.program.title.waiting', icon: 'prompt' },
  reply: { category: 'replies', status: 'notification.program.status.done', icon: 'check' },
  error: { category: 'errors', status: 'notification.program.status.error', icon: 'cross' },
} as const satisfies Record<string, NoticeDescriptor>

export type DescriptorKind = keyof typeof descriptors

/**
 * The key under which the desktop has the notice of what a session asks. Whoever sees that it is answered takes that
 * back.
 */
export const requestNoticeKey = (sessionId: string): string => `session:${sessionId}`

export interface WaitingRequest {
  /** `bare`: the session waits, and nobody knows for what. */
  kind: ExposedAttention['kind'] | 'program' | 'bare'
  requestId: string
  /** What a program waits for. */
  reason?: string
  restored?: true
  /** Set while it is among the session's pending requests. */
  pending?: ExposedAttention
}

export function waitingRequestOf({ pendingRequests, blockedOn, state }: SessionRecord): WaitingRequest | undefined {
  const pending = pendingRequests?.[0]
  if (pending) return { kind: pending.kind, requestId: pending.requestId, restored: pending.restored, pending }
  if (!blockedOn) return state === 'waiting' ? { kind: 'bare', requestId: 'bare' } : undefined
  const { kind, reason, requestId = kind, app, message } = blockedOn
  if (kind === 'program') return { kind, reason, requestId: JSON.stringify([reason, app, message]) }
  return { kind: kind === 'permission' ? kind : 'question', requestId }
}

/** What a notice depends on, of one session at one moment. */
export interface SessionSnapshot {
  state: SessionState
  /** The agent rests, but work goes on beside its turn. */
  isHeld: boolean
  /** Tells one failure from the next; only while it is errored. */
  failure?: string
  request?: WaitingRequest
}

export function snapshotOf(record: SessionRecord): SessionSnapshot {
  const request = record.state === 'disconnected' ? undefined : waitingRequestOf(record)
  const state = request ? 'waiting' : record.state === 'idle' && record.unseen ? 'unread' : record.state
  const { lastError } = record
  // Without its error, a session that has failed is about to begin with its next prompt, or with a retry.
  const failure = state === 'errored' && lastError ? `${lastError.code}:${lastError.message}` : undefined
  return { state, isHeld: !!record.backgroundTasks?.length, failure, request }
}

/** Whether Orvane is about to change the session's state, whatever that says now. */
export const isInTransition = (record: SessionRecord): boolean =>
  Boolean(record.stopping ?? record.archiving ?? record.turnRetry) || isFoundAgain(record)

export function kindOfRequest({ kind, reason }: WaitingRequest): DescriptorKind {
  if (kind !== 'program' && kind !== 'bare') return kind
  return reason === 'permission' || reason === 'question' || reason === 'auth' ? reason : 'waiting'
}

interface SessionChange {
  /** Absent at first sight. */
  before?: SessionSnapshot
  after: SessionSnapshot
  lastStopReason?: string
  isQuietLanding?: boolean
  /** The request whose notice is live. */
  pushedRequestId?: string
}

function proposeForRest({ before, after, lastStopReason, isQuietLanding }: SessionChange): DescriptorKind | undefined {
  if (!before) return undefined
  if (after.failure !== undefined) return after.failure === before.failure ? undefined : 'error'
  if (!isResting(after.state) || isQuietLanding || lastStopReason === 'cancelled') return undefined
  if (after.state === 'idle' && after.isHeld) return undefined
  const wasWorking = isBusy(before.state)
  return wasWorking || (before.state === 'idle' && after.state === 'unread' && before.isHeld) ? 'reply' : undefined
}

/** Whether a change withdraws the session's request notice, and which notice it raises. */
export function decideOnChange(change: SessionChange): { retract: boolean; raise?: DescriptorKind } {
  const { before, after, pushedRequestId } = change
  const { request } = after
  const retract = pushedRequestId !== undefined && request?.requestId !== pushedRequestId
  if (!request) return { retract, raise: proposeForRest(change) }
  const isKnown = request.requestId === pushedRequestId || request.requestId === before?.request?.requestId
  return { retract, raise: isKnown || request.restored ? undefined : kindOfRequest(request) }
}
