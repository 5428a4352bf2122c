import { createDraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { holdWorkUnderWay } from '#ui/foundation/unsaved-work.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { lookForTask } from '#ui/work/launch/look-for-task.ts'

interface KeptLaunch {
  taskId: string
  seed: NewTaskSeed
  /** When the launcher window passed it on, in milliseconds since the epoch. A main window may still be on its way. */
  handedOverAt?: number
}

const handOverMs = 60_000

const table = createDraftsTable<KeptLaunch>('launches')
const lockOf = (taskId: string) => `orvane-launch:${taskId}`

const warn = (taskId: string) => (err: unknown) =>
  pageLog('task-launch', 'keeping what a launch was made from failed', { taskId, err }, 'warn')

const store = (launch: KeptLaunch): Promise<void> => table.put(launch.taskId, launch).catch(warn(launch.taskId))

/** Has the next page give this back in place of what the launch was made from. */
export const updateKeptLaunch = (taskId: string, seed: NewTaskSeed): Promise<void> => store({ taskId, seed })

/** For a launch that another window is to start. */
export const keepHandedLaunch = (taskId: string, seed: NewTaskSeed): Promise<void> =>
  store({ taskId, seed, handedOverAt: Date.now() })

/** The person goes on with what it was made from. */
export const forgetLaunch = (taskId: string): Promise<void> => table.put(taskId, undefined).catch(warn(taskId))

/**
 * Keeps what a task is launched from until the task is there: its composer is empty by then, and the page may be closed
 * before. Answers the release, which takes what the next page is still to give back.
 */
export function keepLaunch(taskId: string, seed: NewTaskSeed): (left?: NewTaskSeed) => void {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const releasePage = holdWorkUnderWay()
  // Tells other windows that somebody looks after the launch. Browsers have no locks for pages of an unsafe connection.
  void navigator.locks?.request(lockOf(taskId), () => ended)
  const stored = store({ taskId, seed })
  return (left) => {
    releasePage()
    const settled = left ? store({ taskId, seed: left }) : stored.then(() => forgetLaunch(taskId))
    void settled.finally(end)
  }
}

async function recover({ app, keepSeed, onRecovered }: RecoveryDeps, { taskId, seed }: KeptLaunch): Promise<void> {
  const presence = await lookForTask(app, taskId)
  // One that can't be looked for, or finds another draft in its place, waits for the next page.
  const isDraftAgain = presence === 'missing' && (await keepSeed(seed))
  if (presence === 'seeded' || isDraftAgain) await forgetLaunch(taskId)
  if (isDraftAgain) onRecovered(taskId)
}

interface RecoveryDeps extends Pick<LaunchDeps, 'app' | 'keepSeed'> {
  /** Hears which task stands in the launcher again, and will never be. */
  onRecovered: (taskId: string) => void
}

/** Gives back what was being launched when its page went away. */
export async function recoverKeptLaunches(deps: RecoveryDeps): Promise<void> {
  for (const kept of await table.getAll()) {
    if (kept.handedOverAt !== undefined && Date.now() - kept.handedOverAt < handOverMs) continue
    const { locks } = navigator as Partial<Pick<Navigator, 'locks'>>
    const take = (lock: Lock | null) => (lock ? recover(deps, kept) : undefined)
    await (locks ? locks.request(lockOf(kept.taskId), { ifAvailable: true }, take) : recover(deps, kept))
  }
}
