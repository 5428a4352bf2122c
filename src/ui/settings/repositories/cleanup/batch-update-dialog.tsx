/*
 * Groups the chosen branches by repository, asks the backend for a plan of each group and shows
 * all the plans as one list in a dialog. The operation and the publish choice go into each plan
 * query and later into the run, so what is started matches what was shown. Starting sends one run
 * per repository, in turn, with just the items that the plans marked as due. If at least one run
 * was accepted the dialog closes; otherwise it stays open for another try.
 */
import { useQueries } from '@tanstack/react-query'
import { useState } from 'react'
import type { BatchOperation, BatchPlanItem } from '#common/git/batch-update.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useRepositoryRemoteFetch } from '#ui/changes/data/remote-fetches.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { batchPlanQuery, orderByBase } from './batch-runs.ts'
import styles from './cleanup.module.css'

export interface UpdateTarget {
  repoId: string
  /** The id of a worktree, or the `branchItemId` of a branch that has none. */
  itemId: string
}

interface BatchUpdateDialogProps {
  /** The branches to update, of any number of repositories. */
  targets: readonly UpdateTarget[]
  /**
   * Called on cancel, when the dialog is dismissed, and after a start that got at least one run
   * going.
   */
  onClose: () => void
}

/** Shows what an update of several worktrees and branches would do, and starts it. */
export function BatchUpdateDialog({ targets, onClose }: BatchUpdateDialogProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const [operation, setOperation] = useState<BatchOperation>('rebase')
  const [publish, setPublish] = useState(false)
  const [isStarting, setStarting] = useState(false)
  // Keeps the order in which the repositories first appear: targets shop/a, blog/b, shop/c become
  // `['shop', ['a', 'c']]` and `['blog', ['b']]`. The plans and the runs both follow this order.
  const byRepo = Array.from(
    Map.groupBy(targets, ({ repoId }) => repoId),
    ([repoId, own]) => [repoId, own.map(({ itemId }) => itemId)] as const,
  )
  const plans = useQueries({
    queries: byRepo.map(([repoId, ids]) => batchPlanQuery(client, { repoId, worktreeIds: ids, operation, publish })),
  })
  // Only the first failed plan is told. The items of the other repositories are still listed and
  // can be started.
  const error = plans.find((plan) => plan.error)?.error
  // The plan waits for the same fetch, and goes by what was known before when it fails.
  const remotes = useRepositoryRemoteFetch(
    byRepo.map(([repoId]) => repoId),
    () => {},
  )
  // The first failed fetch stands for all of them, so the dialog shows one line however many
  // remotes failed.
  const [unread] = remotes.failures
  // `isFetching` is also true while a plan is read again, so an older plan can't be started while
  // its successor is on the way.
  const isPlanning = plans.some(({ isFetching }) => isFetching)
  // A repository without a plan yet, or whose plan failed, adds no items.
  const items = plans.flatMap(({ data }) => data ?? [])
  // What is skipped or up to date stays in the list but isn't sent. The count on the button and
  // the runs both come from here.
  const due = items.filter(({ verdict }) => verdict === 'will-update' || verdict === 'will-publish')
  // A rebase writes new commits in place of the branch's own, so pushing them replaces those on
  // the remote. A branch with `ahead` 1 and `will-push` warns; with `ahead` 0 there is nothing to
  // rewrite, and a merge keeps the commits.
  const replacesPushed = operation === 'rebase' && due.some(({ ahead, push }) => ahead > 0 && push === 'will-push')

  // Works on the `due` of the render whose button was clicked. The runs are awaited one by one,
  // and a rejected one is noted without ending the loop.
  async function start(): Promise<void> {
    setStarting(true)
    const failures: Error[] = []
    let hasStarted = false
    for (const [repoId, ids] of byRepo) {
      // `due` spans all repositories, so it is narrowed to the ids of this one before it is
      // ordered.
      const chosen = orderByBase(due.filter(({ worktreeId }) => ids.includes(worktreeId)))
      // A repository with nothing due counts neither as started nor as failed.
      if (chosen.length === 0) continue
      // Each goes where the person saw that it would.
      const pushTargets = Object.fromEntries(
        chosen.flatMap(({ worktreeId, pushTarget }) => (pushTarget ? [[worktreeId, pushTarget]] : [])),
      )
      // Taken from the ordered items, not from `ids`, so the order and the selection both reach
      // the backend.
      const worktreeIds = chosen.map(({ worktreeId }) => worktreeId)
      try {
        // `publish` is left out when it is off, rather than sent as false.
        await client.sync.runBatchUpdate(repoId, worktreeIds, {
          push: true,
          operation,
          ...(publish && { publish }),
          pushTargets,
        })
        // Reached only if the call didn't reject, so a single accepted run is enough to close the
        // dialog.
        hasStarted = true
      } catch (err) {
        // The other repositories don't wait for this one.
        failures.push(err as Error)
      }
    }
    // However many repositories failed, one failure is reported: the first.
    if (failures[0]) reportTaskFailure('settings.worktrees.update.startFailed', failures[0])
    // What has started must not be started again.
    if (hasStarted) onClose()
    else setStarting(false)
  }

  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('settings.worktrees.update.title', { count: targets.length })}</DialogTitle>
          <DialogDescription>{t('settings.worktrees.update.description')}</DialogDescription>
        </DialogHeader>
        <div className={styles.options}>
          <SegmentedControl
            aria-label={t('settings.worktrees.update.operation')}
            value={operation}
            options={(['rebase', 'merge'] as const).map((value) => ({
              value,
              label: t(`settings.worktrees.update.${value}`),
            }))}
            onChange={setOperation}
          />
          <LabelledCheckbox
            size="sm"
            checked={publish}
            onCheckedChange={setPublish}
            label={t('settings.worktrees.update.publish')}
          />
        </div>
        {error && <p role="alert">{error.message}</p>}
        {unread && <p role="alert">{`${t('sync.failed.fetch')}: ${unread.reason}`}</p>}
        {isPlanning ? (
          <LoadingStatus label={t('common.loading')} />
        ) : (
          <ul className={styles.plan}>
            {items.map((item) => (
              <li key={item.worktreeId}>
                <strong>{item.branch ?? baseName(item.path)}</strong>
                <span>{planText(t, item)}</span>
              </li>
            ))}
          </ul>
        )}
        {replacesPushed && !isPlanning && (
          <DialogWarning role="status">{t('settings.worktrees.update.replacesPushed')}</DialogWarning>
        )}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            disabled={isPlanning || due.length === 0}
            loading={isStarting}
            onClick={() => void start()}
          >
            {t('settings.worktrees.update.start', { count: due.length })}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Joins what happens to the branch with what happens on its remote. `will-update` with `push` off
 * gives the first part alone, and `will-publish` gives just the push part, as it has nothing to
 * say about an update.
 */
function planText(t: Translator, { verdict, reason, base, behind, push }: BatchPlanItem): string {
  // A skipped item without a reason falls back to the text for `error`.
  if (verdict === 'skip') return t(`settings.worktrees.update.reason.${reason ?? 'error'}`)
  if (verdict === 'up-to-date') return t('settings.worktrees.update.upToDate')
  const what =
    verdict === 'will-update' ? t('settings.worktrees.update.willUpdate', { count: behind, base: base ?? '' }) : ''
  const then = push === 'off' ? '' : t(`settings.worktrees.update.push.${push}`)
  // Dropping the empty part keeps a stray space from standing before or after the other.
  return [what, then].filter(Boolean).join(' ')
}
