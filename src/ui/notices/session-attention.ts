import { waitingRequestOf, type WaitingRequest } from '#common/attention/notice-rule.ts'
import { attentionKindOf, isSessionWorking } from '#common/attention/session-buckets.ts'
import type { SessionRecord } from '#common/session/record.ts'

/** What a session waits for, if it waits. An approval is asked for by Orvane, and not by the agent's program. */
export function pendingRequestOf(
  session: SessionRecord,
): WaitingRequest | { kind: 'approval'; requestId: string } | undefined {
  const kind = attentionKindOf(session)
  if (kind === 'approval') return { kind, requestId: `approval:${session.awaitingApproval}` }
  return kind === 'permission' || kind === 'input' ? waitingRequestOf(session) : undefined
}

export type SessionAttentionChange =
  | { kind: 'raise'; session: SessionRecord }
  | { kind: 'retract' | 'forget'; sessionId: string }
  | { kind: 'remember'; sessionId: string; requestId: string | undefined }

interface AttentionRoster {
  roster: readonly SessionRecord[]
  /** The request of each session whose notice is out. */
  claims: ReadonlyMap<string, string>
  /** The request that each session waited for last. */
  seen: ReadonlyMap<string, string>
  previousRoster: readonly SessionRecord[]
}

/** What becomes of the notices of waiting sessions now that they are as in `roster`. */
export function sessionAttentionChanges({
  roster,
  claims,
  seen,
  previousRoster,
}: AttentionRoster): SessionAttentionChange[] {
  const changes: SessionAttentionChange[] = []
  const present = roster.filter(({ state }) => state !== 'terminated')
  for (const session of present) {
    const { id: sessionId } = session
    const pending = pendingRequestOf(session)
    const requestId = pending?.requestId
    const [claim, last] = [claims.get(sessionId), seen.get(sessionId)]
    if (claim !== undefined && claim !== requestId) changes.push({ kind: 'retract', sessionId })
    const isOld = pending && 'restored' in pending && pending.restored && pending.kind !== 'bare'
    if (requestId !== undefined && requestId !== claim && requestId !== last && !isOld) {
      changes.push({ kind: 'raise', session })
    }
    if (requestId !== last) changes.push({ kind: 'remember', sessionId, requestId })
  }
  const ids = new Set(present.map(({ id }) => id))
  const gone = new Set([...roster, ...previousRoster].map(({ id }) => id).filter((id) => !ids.has(id)))
  for (const sessionId of gone) changes.push({ kind: 'retract', sessionId }, { kind: 'forget', sessionId })
  return changes
}

/** `before`: whether the notice was out; undefined when nobody knows. */
export function turnRetryNoticeState(
  before: boolean | undefined,
  session: SessionRecord,
): { raised: boolean | undefined; raise: boolean; withdraw: boolean } {
  const { turnRetry, turnRetryEnded, state } = session
  if (turnRetry) {
    const raised = turnRetry.stillFailing === true
    return { raised, raise: raised && before === false, withdraw: !raised && before === true }
  }
  const isKept = !turnRetryEnded && (isSessionWorking(session) || state === 'errored')
  return isKept
    ? { raised: before, raise: false, withdraw: false }
    : { raised: false, raise: false, withdraw: before === true }
}
