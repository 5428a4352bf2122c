/*
 * Starts a rebase or merge directly in the checkout and reports by toast how it ended.
 * `useGitUpdate` runs the git command as a mutation, then reads the status again if there were
 * conflicts, since that decides which warning fits. `useRebaseWithGit` builds on it, offering a
 * rebase onto the detected target only while the worktree can take one.
 */
import { useMutation } from '@tanstack/react-query'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import type { OperationOutcome } from '#common/git/status.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { gitWriteOptions } from '#ui/changes/data/git-writes.ts'
import { useSyncDetect } from '#ui/changes/data/sync-reads.ts'
import { useWorktreeStatus } from '#ui/changes/data/worktree-git-state.ts'
import { warnOfOwnConflicts } from '#ui/changes/worktrees/use-operation-actions.tsx'

interface GitUpdateRequest {
  operation: SyncOperation
  base: string
}

export interface GitUpdate {
  start: (request: GitUpdateRequest) => Promise<void>
  isPending: boolean
}

/** Runs a rebase or merge in the checkout itself, which stops there with its conflicts for the person to resolve. */
export function useGitUpdate(path: string): GitUpdate {
  const t = useTranslation()
  const { git } = useBackendClient()
  // `isPending` follows this mutation alone, so it is already false again while `start` reads the
  // status after a conflict.
  const { mutateAsync, isPending } = useMutation(
    gitWriteOptions(path, ({ operation, base }: GitUpdateRequest): Promise<OperationOutcome> =>
      operation === 'rebase' ? git.rebase(path, base) : git.merge(path, base),
    ),
  )
  return {
    isPending,
    async start(request) {
      try {
        // A conflicted run resolves with an outcome instead of throwing, so it is handled here and
        // not in the `catch`.
        const outcome = await mutateAsync(request)
        if (!outcome.conflicted) return
        // Conflicts alone don't prove that git has stopped midway. Only an `operation` in the
        // fresh status does; without one, the paused message would send the person to finish
        // something that isn't in progress.
        const isPaused = (await git.status(path)).operation !== undefined
        if (!isPaused) return warnOfOwnConflicts(t, request.operation)
        toast.warning({
          title: t(`sync.update.git.paused.${request.operation}`, { count: outcome.files.length }),
          message: t('sync.update.git.pausedHint'),
        })
      } catch (err) {
        const title = t(`sync.update.git.failed.${request.operation}`, { base: request.base })
        toast.error({ title, cause: err })
      }
    },
  }
}

export interface RebaseWithGit {
  target: string
  rebase: () => Promise<void>
  isPending: boolean
}

/** Of a worktree onto its own target; nothing where that can't be done now. */
export function useRebaseWithGit(path: string): RebaseWithGit | undefined {
  const status = useWorktreeStatus(path)
  const { data: detection } = useSyncDetect(path)
  const { start, isPending } = useGitUpdate(path)
  const target = detection?.target
  // Undefined also while the status or the detection is still loading. This check has to stay
  // below the hooks, which must run in the same order on every render.
  if (!target || !status || status.detached || status.operation) return undefined
  return { target, isPending, rebase: () => start({ operation: 'rebase', base: target }) }
}
