/*
 * Works out from a review comment's stored fields what the views say about it: its state and
 * wording, whether it can be sent, which session it belongs to, and how comments are ordered.
 * Nothing here keeps state; the functions judge only the item, the candidate sessions and the time
 * passed in. The result of `commentStatus` goes into `statusText`, and `isBeingWorkedOn` builds on
 * `replySession`. Sessions are looked up by id among the candidates, so one that isn't listed
 * comes out as null and callers must expect that.
 */
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { QuoteTarget, QuoteTargetOption } from '#ui/session/transcript/requests/reviews/quote-target.ts'

export type SessionCandidate = QuoteTargetOption

/** `start-elsewhere`: there is no session, and this view can't start one. */
export type CommentTarget = QuoteTarget | { kind: 'start-elsewhere' }

/** A null session is closed, or of another task. */
export type CommentStatus =
  | { kind: 'unsent' }
  | { kind: 'attached'; session: SessionCandidate | null; sending: boolean }
  | { kind: 'sent'; session: SessionCandidate | null; sentAt: number }
  | { kind: 'resolved'; byAgent: boolean; session: SessionCandidate | null }

const findSession = (candidates: readonly SessionCandidate[], id: string | null | undefined) =>
  candidates.find((candidate) => candidate.id === id) ?? null

/**
 * The order of the checks decides: a resolved comment reads as resolved whatever its delivery
 * says.
 */
export function commentStatus(item: ReviewItem, candidates: readonly SessionCandidate[]): CommentStatus {
  const { resolvedAt, resolvedBySessionId, delivery, sending, sendingSessionId, sends, updatedAt } = item
  if (resolvedAt !== null) {
    const session = findSession(candidates, resolvedBySessionId)
    // `byAgent` rests on the stored id, not on the session found, so it stays true once that
    // session is closed.
    return { kind: 'resolved', byAgent: resolvedBySessionId !== null, session }
  }
  if (delivery.state === 'unsent') {
    // A send can be under way while the delivery still says unsent. `sendingSessionId` gives that
    // away, and the comment then counts as attached.
    if (sendingSessionId === null) return { kind: 'unsent' }
    return { kind: 'attached', session: findSession(candidates, sendingSessionId), sending: true }
  }
  if (delivery.state === 'attached') {
    return { kind: 'attached', session: findSession(candidates, delivery.sessionId), sending }
  }
  // The last entry by position counts, not by time. Without any entry, the delivery's session and
  // `updatedAt` stand in.
  const last = sends.at(-1)
  return {
    kind: 'sent',
    session: findSession(candidates, last?.sessionId ?? delivery.sessionId),
    sentAt: last?.sentAt ?? updatedAt,
  }
}

export function statusText(t: Translator, status: CommentStatus, now: number): string {
  if (status.kind === 'unsent') return t('changesOverlay.statusUnsent')
  const name = status.session?.label ?? t('changesOverlay.statusSessionGone')
  switch (status.kind) {
    case 'attached':
      return t(status.sending ? 'changesOverlay.statusSending' : 'changesOverlay.statusAttached', { name })
    case 'sent':
      return t('changesOverlay.statusSent', { name, time: formatAge(t, status.sentAt, now) })
    case 'resolved':
      // Three wordings: resolved by no session, by one that is still listed, and by one that is
      // gone.
      if (!status.byAgent) return t('changesOverlay.statusResolved')
      return status.session
        ? t('changesOverlay.statusResolvedBy', { name: status.session.adapterName })
        : t('changesOverlay.statusResolvedByAgent')
  }
}

/**
 * Derived from the target kinds, so a new kind that can't send becomes a reason by itself, and
 * `reasonTexts` won't compile until it has a text.
 */
export type BlockedReason = 'edit-pending' | Exclude<CommentTarget['kind'], 'start' | 'session'>

/** Whether comments can be sent, and why not. */
export function sendControl(
  count: number,
  target: CommentTarget,
  editPending: boolean,
): { enabled: boolean; reason?: BlockedReason } {
  // Comes before the pending edit, so that an empty selection is disabled without a reason.
  if (count === 0) return { enabled: false }
  if (editPending) return { enabled: false, reason: 'edit-pending' }
  const { kind } = target
  return kind === 'start' || kind === 'session' ? { enabled: true } : { enabled: false, reason: kind }
}

const reasonTexts = {
  'edit-pending': 'changesOverlay.commentEditPending',
  'no-conversation': 'changesOverlay.sendNoConversation',
  finding: 'changesOverlay.findingSession',
  'start-elsewhere': 'changesOverlay.startSessionElsewhere',
} as const satisfies Record<BlockedReason, MessageKey>

/** `path`: of the comment that is being changed. */
export const blockedText = (t: Translator, reason: BlockedReason | undefined, path = ''): string | undefined =>
  reason && t(reasonTexts[reason], { path })

/** The session that talked about the comment last; null when it is closed. */
export function replySession(item: ReviewItem, candidates: readonly SessionCandidate[]): SessionCandidate | null {
  const { sends, replies, delivery, updatedAt } = item
  // Sends stand before replies, which matters for ties below. Replies of agents are left out,
  // since they don't move the conversation.
  const talks = [
    ...sends.map(({ sessionId, sentAt: at }) => ({ sessionId, at })),
    ...replies.flatMap(({ author, sessionId, createdAt: at }) =>
      author === 'user' && sessionId !== null ? [{ sessionId, at }] : [],
    ),
  ]
  // A comment marked as sent without any record of it still leads to its delivery's session.
  if (talks.length === 0 && delivery.state === 'sent') talks.push({ sessionId: delivery.sessionId, at: updatedAt })
  // Only a strictly later `found` is kept, so a tie goes to the later entry: a send at 7 and a
  // user's reply at 7 give the reply's session. An empty list gives undefined, and so null.
  const latest = talks.reduce<(typeof talks)[number] | undefined>(
    (found, talk) => (found && found.at > talk.at ? found : talk),
    undefined,
  )
  return findSession(candidates, latest?.sessionId)
}

/** The agent was told last, and is at work. */
export function isBeingWorkedOn(item: ReviewItem, candidates: readonly SessionCandidate[]): boolean {
  // `Math.max` of nothing is -Infinity. A comment sent at 5 without an answer gives 5 > -Infinity,
  // which is true; one never sent gives -Infinity > -Infinity, which is false.
  const toldAt = Math.max(...item.sends.map(({ sentAt }) => sentAt), ...repliesOf(item, 'user'))
  const answeredAt = Math.max(...repliesOf(item, 'agent'))
  return item.resolvedAt === null && toldAt > answeredAt && Boolean(replySession(item, candidates)?.working)
}

const repliesOf = ({ replies }: ReviewItem, wanted: ReviewReply['author']) =>
  replies.flatMap(({ author, createdAt }) => (author === wanted ? [createdAt] : []))

/** The newest answer of an agent that the person hasn't read. */
export const unreadReply = ({ replies, repliesSeenAt }: ReviewItem) =>
  replies.findLast(({ author, createdAt }) => author === 'agent' && createdAt > (repliesSeenAt ?? -Infinity))

/**
 * Read or not, unlike `unreadReply`. `findLast` relies on replies standing oldest first.
 */
export const newestAgentReply = ({ replies }: ReviewItem) => replies.findLast(({ author }) => author === 'agent')

/**
 * An unresolved comment adds 0, which can't win against real timestamps.
 */
export const latestActivity = ({ createdAt, updatedAt, sends, replies, resolvedAt }: ReviewItem): number =>
  Math.max(
    createdAt,
    updatedAt,
    resolvedAt ?? 0,
    ...sends.map(({ sentAt }) => sentAt),
    ...replies.map((reply) => reply.createdAt),
  )

/** As the lines stand in the file; removed ones come before those that took their place. */
export const compareLines = (one: ReviewItem, other: ReviewItem): number =>
  one.startLine - other.startLine ||
  Number(one.side === 'additions') - Number(other.side === 'additions') ||
  one.endLine - other.endLine ||
  one.createdAt - other.createdAt
