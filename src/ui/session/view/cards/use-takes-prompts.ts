import type { SessionRecord } from '#common/session/record.ts'
import { useMissingSessionPlace } from '#ui/session/data/missing-place.ts'
import { isAtRest, takesPrompts } from './facts-of-session.ts'

/** A resting session wakes for a prompt, but not in a folder that is gone: somebody has to bring that back first. */
export function useTakesPrompts(session: SessionRecord): boolean {
  const { kind } = useMissingSessionPlace(session, { enabled: isAtRest(session) && session.taskId !== undefined })
  return takesPrompts(session) && kind === undefined
}
