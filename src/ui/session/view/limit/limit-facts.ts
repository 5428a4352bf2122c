import type { SessionRecord } from '#common/session/record.ts'
import type { LimitFacts } from './limit-steps.ts'

const tellingKinds = new Set<string | undefined>(['ask', 'failed', 'no-room', 'moved', 'deferred'])

/** Null while no limit keeps the session from anything. */
export function limitFactsOf({ limitHeld, limitOutcome, limitWaiting }: SessionRecord): LimitFacts | null {
  if (!limitHeld && !limitWaiting && !tellingKinds.has(limitOutcome?.kind)) return null
  return {
    ...(limitHeld && { limitHeld }),
    ...(limitOutcome && { limitOutcome }),
    ...(limitWaiting && { limitWaiting }),
  }
}
