import type { SessionRecord } from '#common/session/record.ts'
import { useMissingSessionPlace } from '#ui/session/data/missing-place.ts'
import { isAtRest, takesPrompts } from './facts-of-session.ts'

/** Whether a session takes prompts. A dormant one does, unless its folder is gone, which has to be made again first. */
export function useTakesPrompts(session: SessionRecord): boolean {
  const { kind } = useMissingSessionPlace(session, { enabled: isAtRest(session) && session.taskId !== undefined })
  return takesPrompts(session) && kind === undefined
}
