import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Puts sessions to sleep that nobody uses; the result ends it. */
export function startIdleSleepSweep(_context: ManagerContext): () => void {
  return unfinished('startIdleSleepSweep')
}
