import { checkProcessLiveness } from '#backend/foundation/processes/identity.ts'
import { killProcessTreeByPid } from '#backend/foundation/processes/kill.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Ends the agents that ran as children of this process and are still there. */
export async function sweepChildProcesses(
  db: Pick<AppDatabase, 'getAllRunningProcesses' | 'deleteRunningProcess'>,
): Promise<void> {
  const children = db.getAllRunningProcesses().filter(({ orvanePid }) => orvanePid === process.pid)
  await Promise.all(
    children.map(async ({ pid, startIdentity }) => {
      // Without proof, the process may long be somebody else's.
      if (startIdentity === null) return
      const { liveness } = await checkProcessLiveness({ pid, startIdentity })
      if (liveness === 'alive') killProcessTreeByPid(pid, 'SIGTERM')
      if (liveness !== 'unknown') db.deleteRunningProcess(pid)
    }),
  )
}
