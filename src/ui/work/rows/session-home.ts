import type { SessionRecord } from '#common/session/record.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'

/** What kind of folder a session works in: a worktree, a folder of the task, or the task's own folder. */
export function homeKindOf({ homeKind, repoId, worktreeId }: SessionRecord): string {
  if (homeKind !== undefined) return homeKind
  if (repoId === '') return 'task-folder'
  return folderIdOfWorktreeId(worktreeId) === undefined ? 'worktree' : 'folder'
}
