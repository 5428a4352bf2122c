import { listDescendants, listDescendantsSync } from '#backend/foundation/processes/process-table.ts'
import type { ProcessRow } from '#backend/foundation/processes/process-table.ts'

/** The processes that a shell has started, also those that left its process group. */
export async function findDescendants(pid: number): Promise<ProcessRow[]> {
  // Where processes can't be listed, the group is all that can be reached.
  return listDescendants(pid).catch(() => [])
}

export function findDescendantsSync(pid: number): ProcessRow[] {
  try {
    return listDescendantsSync(pid)
  } catch {
    return []
  }
}

/** Sends a signal to a shell's process group, and to the descendants that are not in it. */
export function signalTree(pid: number, descendants: readonly ProcessRow[], signal: NodeJS.Signals): void {
  send(-pid, signal)
  for (const descendant of descendants) if (descendant.pgid !== pid) send(descendant.pid, signal)
}

function send(pid: number, signal: NodeJS.Signals): void {
  // Process 1 and its group stand for every process of the user.
  if (Math.abs(pid) < 2) return
  try {
    process.kill(pid, signal)
  } catch {
    // It ended by itself.
  }
}
