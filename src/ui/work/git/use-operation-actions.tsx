import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState, type ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { gitErrorText } from './git-error-text.ts'
import { gitWriteOptions } from './git-writes.ts'
import { readReviewed } from './seen-files.ts'
import { operationNameKeys, usePausedOperation, type PausedOperation } from './worktree-git-state.ts'

export interface OperationActions {
  onContinue: () => void
  /**
   * Asks before it aborts, because resolved conflicts are lost. `restoreFocus` is called when the person has decided.
   */
  onAbort: (restoreFocus: () => void) => void
  dialog: ReactNode
}

/** Warns that the uncommitted changes conflict, which git had stashed during the operation with this name. */
export function warnOfOwnConflicts(t: Translator, operation: string): void {
  toast.warning({
    title: t('worktreePill.operationOverConflicts', { operation }),
    message: t('worktreePill.operationOverConflictsHint'),
  })
}

/**
 * Continues or aborts a rebase, merge, cherry-pick or revert that git has paused. `showsFiles`: the view shows the
 * staged files beside the button, and git continues only if they are still the same. A menu shows none, and takes what
 * is staged when it is chosen.
 */
export function useOperationActions(path: string, { showsFiles = false } = {}): OperationActions {
  const t = useTranslation()
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const [asked, ask] = useState<{ path: string; restoreFocus: () => void } | null>(null)
  const { mutate: goOn } = useMutation({
    ...gitWriteOptions(path, async () => {
      const shown = showsFiles ? readReviewed(queryClient, path) : undefined
      const { operation = 'rebase', staged } = await git.status(path)
      const expected = shown ?? { stagedPaths: staged.map((file) => file.path), files: staged }
      const name = t(operationNameKeys[operation])
      const title = t('worktreePill.operationContinueFailed', { operation: name })
      try {
        const { conflicted } = await git.continueOperation(path, { expected })
        if (!conflicted) return
        if ((await git.status(path)).operation === undefined) return warnOfOwnConflicts(t, name)
        // In most cases the operation did go on, and has stopped at the next commit that conflicts.
        const stopped = t('worktreePill.operationStopped', { operation: name })
        toast.warning({ title: stopped, message: t('sync.update.git.pausedHint') })
      } catch (err) {
        toast.error({ title, message: gitErrorText(t, err), cause: err })
      }
    }),
    onError: (error) => toast.error({ title: gitErrorText(t, error), message: null, cause: error }),
  })
  return {
    onContinue: () => goOn(undefined),
    onAbort: (restoreFocus) => ask({ path, restoreFocus }),
    dialog: asked && (
      <AbortOperationDialog
        path={asked.path}
        onClose={() => {
          ask(null)
          asked.restoreFocus()
        }}
      />
    ),
  }
}

function AbortOperationDialog({ path, onClose }: { path: string; onClose: () => void }) {
  const operation = usePausedOperation(path)
  const close = useEffectEvent(onClose)
  // The operation has ended meanwhile, and the dialog must not ask about the next one.
  const isOver = operation === undefined
  useEffect(() => {
    if (isOver) close()
  }, [isOver])
  return operation ? <AbortQuestion path={path} operation={operation} onClose={onClose} /> : null
}

interface AbortQuestionProps {
  path: string
  operation: PausedOperation
  onClose: () => void
}

function AbortQuestion({ path, operation: { type }, onClose }: AbortQuestionProps) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const operation = t(operationNameKeys[type])
  const { mutate: abort, isPending } = useMutation({
    mutationFn: () => git.abortOperation(path),
    onSuccess: ({ stashed, keptBranch }) => {
      if (keptBranch !== undefined)
        toast.warning({ title: t('worktreePill.operationAbortKept', { operation, branch: keptBranch }) })
      if (!stashed) return
      toast.warning({
        title: t('worktreePill.operationAbortStashed', { operation }),
        message: t('worktreePill.operationAbortStashedHint'),
      })
    },
    onError: (err) => toast.error({ title: t('worktreePill.operationAbortFailed', { operation }), cause: err }),
  })
  return (
    <ConfirmDialog
      open
      destructive
      pending={isPending}
      title={t('worktreePill.operationAbortTitle', { operation })}
      description={t('worktreePill.operationAbortBody', { operation })}
      warning={t('worktreePill.operationAbortWarning')}
      confirmLabel={t('worktreePill.operationAbortConfirm', { operation })}
      onConfirm={() => abort(undefined, { onSettled: onClose })}
      onClose={onClose}
    />
  )
}
