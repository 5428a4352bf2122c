/*
 * Picks from a session's record the facts that the limit bar needs, and tells whether they mean a
 * used-up account.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { LimitFacts } from './limit-steps.ts'

const tellingKinds = new Set<string | undefined>(['ask', 'failed', 'no-room', 'moved', 'deferred'])

/**
 * Leaves out `moved` and `deferred`: both have something to tell, but don't by themselves count as
 * used up.
 */
const usedUpKinds = new Set<string | undefined>(['ask', 'failed', 'no-room'])

/** Whether the session's account has used up its limit. */
export const isAccountUsedUp = ({ limitHeld, limitOutcome, limitWaiting }: LimitFacts): boolean =>
  limitHeld === true || limitWaiting !== undefined || usedUpKinds.has(limitOutcome?.kind)

/** Null while no limit affects the session. */
export function limitFactsOf({ limitHeld, limitOutcome, limitWaiting }: SessionRecord): LimitFacts | null {
  if (!limitHeld && !limitWaiting && !tellingKinds.has(limitOutcome?.kind)) return null
  return {
    ...(limitHeld && { limitHeld }),
    ...(limitOutcome && { limitOutcome }),
    ...(limitWaiting && { limitWaiting }),
  }
}
