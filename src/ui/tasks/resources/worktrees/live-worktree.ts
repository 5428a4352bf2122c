import { useEffect, useState } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useRepositoryList, useRepoWorktrees } from '#ui/work/tasks/places.ts'

/** A worktree of a task as it stands on the disk now. */
export interface LiveWorktree {
  repo: RepoRecord | undefined
  /** `unknown`: its repository is no longer in the catalogue, or could not be read. */
  disk: 'present' | 'gone' | 'unknown'
  isLoading: boolean
  /** Nobody has said yet that its repository's code may run. */
  isUntrusted: boolean
  /** Why the repository's worktrees could not be read. */
  error: Error | null
  /** Reads them again. */
  retry: () => void
  /** Null while the head is detached. */
  branch: string | null
  title: string
  /** Null when there are no changes to show. */
  reviewPath: string | null
}

export function useLiveWorktree(worktree: WorktreeResource): LiveWorktree {
  const repos = useRepositoryList()
  const repo = repos.data?.find(({ id }) => id === worktree.repo.id)
  const listed = useRepoWorktrees(repo?.trusted ? repo : undefined)
  const entry = listed.data?.find(({ id }) => id === worktree.worktreeId)
  const isGone = worktree.goneAt !== null
  const isRead = useReadAnew(listed, !isGone && listed.isSuccess && !entry ? worktree.worktreeId : undefined)
  const path = isGone ? undefined : entry?.path
  // During a rebase git lists no branch, and the task still knows it.
  const branch = entry?.branch ?? worktree.branch
  return {
    repo,
    disk: isGone ? 'gone' : entry ? 'present' : 'unknown',
    isLoading: repos.isPending || listed.isLoading || !isRead,
    isUntrusted: (repo && !repo.trusted) || errorCodeOf(listed.error) === 'REPO_UNTRUSTED',
    error: repos.error ?? listed.error,
    retry: () => void (repos.error ? repos : listed).refetch(),
    branch,
    title: branch ?? baseName(worktree.path ?? worktree.repo.name),
    reviewPath: path ?? null,
  }
}

/** False until the list was read once more for a worktree that it lacks: one that was just made is newer than the list. */
function useReadAnew({ refetch }: ReturnType<typeof useRepoWorktrees>, missingId: string | undefined): boolean {
  const [readFor, setReadFor] = useState<string>()
  useEffect(() => {
    if (missingId === undefined || missingId === readFor) return undefined
    let isShown = true
    void refetch().finally(() => isShown && setReadFor(missingId))
    return () => {
      isShown = false
    }
  }, [missingId, readFor, refetch])
  return missingId === undefined || missingId === readFor
}
