/*
 * Lists the changed files of the given worktrees that can be opened. Statuses are looked up by
 * root, so a worktree whose status hasn't loaded adds nothing yet, and its files move into its
 * place later. The limit of 50 holds for all worktrees together, with the earlier ones served
 * first.
 */
import type { WorkingTreeStatus } from '#common/git/status.ts'
import { useWorktreeStatuses } from '#ui/work/git/worktree-reads.ts'
import { joinPath } from '#ui/components/directory-picker/picker-paths.ts'
import type { FilePlace } from './file-search.ts'

export interface ChangedFile {
  place: FilePlace
  absPath: string
  /** Within the worktree. */
  relPath: string
}

const mostFiles = 50

/** What git lists as changed and can still be opened, each file once. */
export const openableChanges = ({ staged, unstaged, untracked, conflicted }: WorkingTreeStatus): string[] => {
  // A file changed in the index and then deleted on disk is in `staged` as modified and in
  // `unstaged` as deleted. Filtering each list by itself would still offer it, so the deleted
  // paths are taken out of the merged list.
  const gone = new Set(unstaged.filter(({ status }) => status === 'deleted').map(({ path }) => path))
  const changed = [...conflicted, ...staged.filter(({ status }) => status !== 'deleted'), ...unstaged]
  return [...new Set([...changed.map(({ path }) => path), ...untracked])].filter((path) => !gone.has(path))
}

/** The files that somebody works on, in the order of their worktrees. */
export function useWorktreeStatusFiles(places: readonly FilePlace[], enabled: boolean) {
  const worktrees = places.filter(({ kind }) => kind === 'worktree')
  const { loaded, pending } = useWorktreeStatuses(
    worktrees.map(({ root }) => ({ id: root, path: root })),
    { enabled },
  )
  const files = worktrees.flatMap((place): ChangedFile[] => {
    const status = loaded.get(place.root)
    if (!status) return []
    return openableChanges(status).map((relPath) => ({ place, relPath, absPath: joinPath(place.root, relPath) }))
  })
  return { files: enabled ? files.slice(0, mostFiles) : [], pending: enabled && pending.length > 0 }
}
