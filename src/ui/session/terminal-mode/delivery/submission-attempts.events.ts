/*
 * Passes each changed list of a session's attempts from the event to the attempt store.
 */
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { reconcileSubmissionAttempts } from './submission-attempts.ts'

export default (() => ({
  'terminal-submission-recovery-changed': ({ sessionId, attempts }) => reconcileSubmissionAttempts(sessionId, attempts),
})) satisfies EventSlot
