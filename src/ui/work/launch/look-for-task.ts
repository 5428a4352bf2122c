import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** `unknown`: the back end can't be reached. */
export type TaskPresence = 'seeded' | 'missing' | 'unknown'

const longestLookMs = 10_000

/** Finds out whether a launch whose answer was lost has made its task. */
export async function lookForTask(app: BackendClient['app'], taskId: string): Promise<TaskPresence> {
  try {
    const signal = AbortSignal.timeout(longestLookMs)
    return (await withAbortSignal(app, { signal }).getTask(taskId)) ? 'seeded' : 'missing'
  } catch {
    return 'unknown'
  }
}
