import { folderWorktreeId } from '#common/terminal/calls.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createCommonDirectoryCache, innermostHolding, repoIdForPath } from './common-directories.ts'

/** Finds where a folder belongs that an agent program names. `onPlaced`: more is known of this folder now. */
export function createFolderPlaces(db: AppDatabase, onPlaced: (folder: string) => void) {
  const commonDirectories = createCommonDirectoryCache()
  commonDirectories.onResolved((folder, commondir) => commondir && onPlaced(folder))

  return {
    forgetNegatives: () => commonDirectories.forgetNegatives(),
    /**
     * The ids of a folder's repository and worktree; both are empty for a folder that belongs nowhere, as far as is
     * known.
     */
    placeOf: (folder: string): { repoId: string; worktreeId: string } => {
      const worktrees = db.listLiveWorktrees()
      const repoId = repoIdForPath({ repos: db.getRepos(), worktrees, commonDirectories }, folder)
      const own = worktrees.filter((worktree) => worktree.repoId === repoId)
      if (repoId) return { repoId, worktreeId: innermostHolding(own, folder)?.id ?? '' }
      if (folder && commonDirectories.peek(folder) === undefined) void commonDirectories.resolve(folder)
      const resource = innermostHolding(
        db.listFsResources().filter(({ kind }) => kind === 'folder'),
        folder,
      )
      return resource && folder
        ? { repoId: resource.id, worktreeId: folderWorktreeId(resource.id) }
        : { repoId: '', worktreeId: '' }
    },
  }
}
