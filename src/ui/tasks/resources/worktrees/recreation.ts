import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepos } from '#ui/tasks/data/places.ts'
import { reportTaskFailure } from '#ui/tasks/data/task-action.ts'

export interface WorktreeRecreation {
  canRecreate: (worktree: WorktreeResource) => boolean
  pending: boolean
  /** Does nothing while another worktree is being made again. */
  recreate: (worktree: WorktreeResource) => void
}

/** Makes a worktree again whose folder is gone, on its branch or a new one. */
export function useWorktreeRecreation(): WorktreeRecreation {
  const t = useTranslation()
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const repos = useRepos()
  const repoPathOf = ({ repo }: WorktreeResource) => repos.data?.find(({ id }) => id === repo.id)?.path

  const { mutate, isPending } = useMutation({
    mutationFn: ({ worktree, repoPath }: { worktree: WorktreeResource; repoPath: string }) =>
      git.recreateWorktree(repoPath, worktree.repo.id, worktree.worktreeId),
    onError: (error) => reportTaskFailure('taskDetail.worktree.recreateFailed', error),
    onSuccess(answer, { worktree }) {
      if (answer.branchRecreated) {
        const { branchBase = worktree.base } = answer
        const branch = worktree.branch ?? baseName(worktree.path ?? '')
        const base = branchBase ?? t('taskDetail.worktree.currentHead')
        toast.info({ title: t('taskDetail.worktree.branchRecreated', { branch, base }) })
      }
      return queryClient.invalidateQueries({ queryKey: queryKeys.taskResources(worktree.taskId), exact: true })
    },
  })

  return {
    canRecreate: (worktree) => worktree.goneAt !== null && !worktree.isMain && repoPathOf(worktree) !== undefined,
    pending: isPending,
    recreate(worktree) {
      const repoPath = repoPathOf(worktree)
      if (repoPath !== undefined && !isPending) mutate({ worktree, repoPath })
    },
  }
}
