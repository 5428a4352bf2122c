import { useMutation } from '@tanstack/react-query'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import type { OperationOutcome } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { gitWriteOptions } from './git-writes.ts'
import { useSyncDetect } from './sync-reads.ts'
import { operationNameKeys, useWorktreeStatus } from './worktree-git-state.ts'
import { warnOfOwnConflicts } from './use-operation-actions.tsx'

interface ConflictPorts {
  t: Translator
  git: Pick<BackendClient['git'], 'status'>
  path: string
  showsState?: boolean
}

/**
 * Warns of conflicts: either git has stopped at them, or it has finished and only the changes that it had stashed
 * conflict.
 */
async function warnOfConflicts({ t, git, path, showsState }: ConflictPorts, name: string): Promise<void> {
  const { operation, conflicted } = await git.status(path)
  if (!operation) return warnOfOwnConflicts(t, name)
  if (showsState) return
  toast.warning({
    title: t(`sync.update.git.paused.${operation === 'merge' ? operation : 'rebase'}`, { count: conflicted.length }),
    message: t('sync.update.git.pausedHint'),
  })
}

/** Brings what the upstream has into the checkout, by a merge or a rebase, and says how it went unless it failed. */
export function usePull(path: string): () => Promise<void> {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { mutateAsync } = useMutation(gitWriteOptions(path, () => git.pull(path)))
  const { start } = useGitUpdate(path)
  /** Asks whether to merge or rebase: git refuses to choose when both sides have commits and no setting tells. */
  async function offerBothWays(cause: unknown) {
    const { branch, upstream } = await git.status(path)
    if (upstream === null) throw cause
    const actionFor = (operation: SyncOperation) => ({
      label: t(`sync.update.git.${operation}`),
      onClick: () => start({ operation, base: upstream }),
    })
    toast.error({
      title: t('sync.failed.pull'),
      message: t('sync.pullDiverged', { upstream }),
      context: { branch },
      actions: [{ ...actionFor('merge'), emphasis: 'primary' }, actionFor('rebase')],
    })
  }
  return async () => {
    try {
      await mutateAsync(undefined)
    } catch (err) {
      const code = errorCodeOf(err)
      if (code === 'PULL_DIVERGED') return offerBothWays(err)
      if (code !== 'MERGE_CONFLICT') throw err
      return warnOfConflicts({ t, git, path }, t('worktreePill.operation.pull'))
    }
    announceText(t('sync.announce.pull'))
  }
}

interface GitUpdateRequest {
  operation: SyncOperation
  base: string
}

export interface GitUpdate {
  /** Runs the update. Answers true when git has finished or has stopped at conflicts, and false when it failed. */
  start: (request: GitUpdateRequest) => Promise<boolean>
  isPending: boolean
}

/**
 * Runs a rebase or merge in the checkout itself. At conflicts it stops there, and the person resolves them.
 * `showsState`: the calling view shows that state itself, so no notice repeats it.
 */
export function useGitUpdate(path: string, { showsState = false } = {}): GitUpdate {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { mutateAsync, isPending } = useMutation(
    gitWriteOptions(path, ({ operation, base }: GitUpdateRequest): Promise<OperationOutcome> =>
      operation === 'rebase' ? git.rebase(path, base) : git.merge(path, base),
    ),
  )
  return {
    isPending,
    async start(request) {
      try {
        const outcome = await mutateAsync(request)
        if (outcome.conflicted)
          await warnOfConflicts({ t, git, path, showsState }, t(operationNameKeys[request.operation]))
        return true
      } catch (err) {
        const title = t(`sync.update.git.failed.${request.operation}`, { base: request.base })
        toast.error({ title, cause: err })
        return false
      }
    },
  }
}

export interface RebaseWithGit {
  target: string
  rebase: () => Promise<boolean>
  isPending: boolean
}

/** Rebases a worktree's branch onto its target; undefined while that isn't possible. */
export function useRebaseWithGit(path: string): RebaseWithGit | undefined {
  const status = useWorktreeStatus(path)
  const { data: detection } = useSyncDetect(path)
  const { start, isPending } = useGitUpdate(path)
  const target = detection?.target
  if (!target || !status || status.detached || status.operation) return undefined
  return { target, isPending, rebase: () => start({ operation: 'rebase', base: target }) }
}
