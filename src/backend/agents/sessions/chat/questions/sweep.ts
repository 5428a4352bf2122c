import type { ChatSession } from '../state.ts'
import { cancelPendingElicitations } from './elicitations.ts'
import { abandonPermissions } from './permissions.ts'
import { cancelHeldPlanReviews } from './plan-reviews.ts'

/** Answers every open question, so that the agent doesn't wait for a decision that nobody will make. */
export function sweepPendingAttention(session: ChatSession, trigger: 'cancel-turn' | (string & {})): void {
  abandonPermissions(session, trigger)
  cancelPendingElicitations(session, trigger)
  cancelHeldPlanReviews(session, trigger)
}
