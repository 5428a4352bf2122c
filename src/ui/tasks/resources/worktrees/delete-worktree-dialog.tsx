/*
 * Asks the person to confirm before a worktree, and if they wish its local branch, is deleted. The
 * check reads what would be lost and the clean-up plan turns that into a row, which feeds the list
 * of fates, the branch checkbox and the delete button; without a row, KeptReason says why. On
 * confirmation the row goes to the mutation, which reads the guard again if something is at risk,
 * deletes the worktree, closes the dialog and then sees to the branch. Ticking the checkbox makes
 * the plan anew, so the fates shown match the choice.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { agreementTo } from '#common/git/agreed-loss.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { fatesOfWorktree } from '#ui/changes/worktrees/deletion-plan.ts'
import { DeletionCheckStatus, KeptFilesNote, LockedWorktreeLine } from '#ui/changes/worktrees/deletion-views.tsx'
import { fateTexts } from '#ui/changes/worktrees/fate-texts.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useBusyTerminals } from '#ui/work/tasks/task-worktrees.ts'
import type { WorktreeCleanupPlan } from './cleanup-state.ts'
import { useWorktreeCleanupPlan, useWorktreeDeletionCheck } from './deletion-check.ts'
import { EndingPrograms } from './ending-programs.tsx'
import styles from './worktree.module.css'

interface DeleteWorktreeDialogProps {
  taskId: string
  worktree: WorktreeResource
  onClose: () => void
}

/** Names what goes with a worktree before it is deleted. */
export function DeleteWorktreeDialog({ taskId, worktree, onClose }: DeleteWorktreeDialogProps) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const [deleteBranch, setDeleteBranch] = useState(false)
  // Set when a second reading differs from what was shown. The deletion then stops, and the person
  // has to confirm again.
  const [hasNews, setNews] = useState(false)
  const check = useWorktreeDeletionCheck(worktree, taskId, true)
  const { cleanup, checking } = useWorktreeCleanupPlan(worktree, check, deleteBranch)
  // The plan covers one worktree, so its first row is the one to show. It is undefined while the
  // check runs and when the worktree has to stay.
  const [row] = cleanup.plan.rows
  const worktreeIds = row ? [row.guard.worktreeId] : []
  // The delete button stays disabled while this is pending, so that the programs that would end
  // are named before anybody can confirm.
  const terminals = useBusyTerminals({ worktreeIds }, row !== undefined)

  const deletion = useMutation({
    async mutationFn({ guard, atRisk }: { guard: WorktreeDeletionGuard; atRisk: boolean }) {
      const { repo, worktreePath } = check
      if (!repo || worktreePath === null) return
      // The person agreed to what they were shown, and to no more than that.
      const now = atRisk ? await check.checkAgain() : guard
      // Compares the fates and not the guards, so a change that alters no fate doesn't stop the
      // deletion. Without a risk the guard is compared with itself and passes; a second reading
      // that brings no data counts as a difference.
      const isSame =
        now &&
        JSON.stringify(fatesOfWorktree(now, deleteBranch)) === JSON.stringify(fatesOfWorktree(guard, deleteBranch))
      setNews(!isSame)
      if (!isSame) return
      // The agreement is built from the guard the person saw, not from the newer one, and goes
      // along with force only when something is at risk. Unlocking is asked for whenever that
      // guard has a lock, of whatever kind.
      await git.deleteWorktree(repo.path, repo.id, worktreePath, {
        taskId,
        ...(atRisk && { force: true, agreed: agreementTo(guard, { deleteBranch }) }),
        unlock: guard.lock !== null,
      })
      // The worktree is gone by now, so the dialog closes without waiting for the branch, whose
      // failure is reported on its own. The branch has to come second, as git refuses to delete
      // one that is checked out in a worktree.
      onClose()
      const { branch, headSha, mergedPullRequest } = guard
      if (!deleteBranch || branch === null) return
      // Falls away when the person has agreed to a loss or the guard names a merged pull request.
      const unlessLost = !atRisk && !mergedPullRequest
      // The commit that the guard showed goes along as the expected one, and is left out when the
      // guard has none.
      const options = { force: true, unlessLost, ...(headSha !== null && { expected: headSha }) }
      await git
        .deleteLocalBranch(repo.id, branch, options)
        .catch((err: Error) => reportTaskFailure('taskDetail.wtDelete.branchFailed', err))
    },
    // The back end tells every window of a failure.
  })
  // Without a branch, as with a detached HEAD, the worktree goes by the last part of its path.
  const name = worktree.branch ?? baseName(worktree.path ?? '')
  return (
    <Dialog open onOpenChange={(next) => !next && !deletion.isPending && onClose()}>
      <DialogContent role="alertdialog">
        <DialogHeader>
          <DialogTitle>{t('taskDetail.wtDelete.title', { name })}</DialogTitle>
          <DialogDescription>{t('taskDetail.wtDelete.body')}</DialogDescription>
        </DialogHeader>
        {checking && <DeletionCheckStatus label={t('taskDetail.wtDelete.checking')} />}
        {row && (
          <div className={styles.fates}>
            <ul>
              {row.fates.map((fate) => (
                <li key={fate.kind}>{fateTexts(t, fate).sentence}</li>
              ))}
            </ul>
            <KeptFilesNote guards={[row.guard]} />
            {row.guard.lock && row.guard.lock.kind !== 'ownTask' && <LockedWorktreeLine lock={row.guard.lock} />}
            {row.guard.branch !== null && (
              <LabelledCheckbox
                checked={deleteBranch}
                onCheckedChange={setDeleteBranch}
                label={t('taskDetail.wtDelete.branch', { branch: row.guard.branch })}
              />
            )}
          </div>
        )}
        <EndingPrograms terminals={terminals.data ?? []} />
        {!checking && !row && <KeptReason cleanup={cleanup} />}
        {hasNews && <p role="alert">{t('taskDetail.wtDelete.changed')}</p>}
        <DialogFooter>
          <Button onClick={onClose} disabled={deletion.isPending}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="destructive"
            disabled={!row || terminals.isPending}
            loading={deletion.isPending}
            onClick={() => row && deletion.mutate(row)}
          >
            {t('taskDetail.wtDelete.confirm')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** Why a worktree can't be deleted. */
function KeptReason({ cleanup: { plan, held } }: { cleanup: WorktreeCleanupPlan }) {
  const t = useTranslation()
  const [shared] = plan.kept
  const [left] = held
  // Other tasks that share the worktree are named first, then the agents running in it. Whatever
  // else keeps it gets the general text, also a main worktree, which is in neither list.
  if (shared) {
    const names = new Intl.ListFormat(t.locale).format(shared.otherTasks.map(({ taskName }) => taskName))
    return <p role="alert">{t('taskDetail.wtDelete.kept', { names })}</p>
  }
  if (left?.reason === 'inUse')
    return <p role="alert">{t('taskDetail.inUse.deleteWorktree', { count: left.sessions })}</p>
  return <p role="alert">{t('taskDetail.wtDelete.unavailable')}</p>
}
