import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Removes every session of a repository that goes; what was marked is taken back when it fails. */
export async function removeRepositorySessions(_context: ManagerContext, _repoId: string): Promise<void> {
  return unfinished('removeRepositorySessions')
}

/** Closes the terminals of agents that no session knows any more. */
export async function closeUntrackedAgentTerminals(
  _context: ManagerContext,
  _home: { worktreePath: string } | { repoId: string },
): Promise<void> {
  return unfinished('closeUntrackedAgentTerminals')
}
