/*
 * Finds out whether a gone worktree can be made again, starts that work, and tells the person when
 * its branch had to be made anew. `canRecreate` and `recreate` both look the repository's path up
 * in the repository list through `repoPathOf`, so neither goes ahead for a repository that the
 * list lacks. One mutation serves all worktrees given to the same hook call, which is why
 * `pending` is not tied to one of them.
 */
import type { WorktreeRecreateAnswer } from '#common/git/worktrees.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useRecreateWorktree } from '#ui/work/tasks/task-resources.ts'

export interface WorktreeRecreation {
  canRecreate: (worktree: WorktreeResource) => boolean
  pending: boolean
  /** Does nothing while another worktree is being made again. */
  recreate: (worktree: WorktreeResource) => void
}

/** Makes a worktree again whose folder is gone, on its branch or a new one. */
export function useWorktreeRecreation(): WorktreeRecreation {
  const t = useTranslation()
  const repos = useRepositoryList()
  const repoPathOf = ({ repo }: WorktreeResource) => repos.data?.find(({ id }) => id === repo.id)?.path
  const { mutateAsync, isPending } = useRecreateWorktree()

  return {
    // False as well while the repository list is still loading, since no path is known until then.
    canRecreate: (worktree) => worktree.goneAt !== null && !worktree.isMain && repoPathOf(worktree) !== undefined,
    pending: isPending,
    recreate(worktree) {
      const { repo, taskId, worktreeId } = worktree
      const repoPath = repoPathOf(worktree)
      if (repoPath === undefined || isPending) return
      // The default for `branchBase` applies only when the answer leaves it out. A null in the
      // answer stays null and is worded as the current head.
      const tell = ({ branchRecreated, branchBase = worktree.base }: WorktreeRecreateAnswer) => {
        if (!branchRecreated) return
        const branch = worktree.branch ?? baseName(worktree.path ?? '')
        const base = branchBase ?? t('taskDetail.worktree.currentHead')
        toast.info({ title: t('taskDetail.worktree.branchRecreated', { branch, base }) })
      }
      // A failure has its own notice.
      mutateAsync({ taskId, repoPath, repoId: repo.id, worktreeId }).then(tell, () => {})
    },
  }
}
