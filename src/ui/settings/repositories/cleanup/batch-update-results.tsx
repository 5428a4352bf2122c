/*
 * Shows the latest batch update of each repository and lets a person push or take back single
 * updated items. All repositories share one header: while any run is going it shows a spinner, and
 * afterwards the summed counts and a button that dismisses every shown run. Item actions go
 * through one mutation, whose pending state disables all the item buttons. It returns failures
 * instead of throwing them, so the caller has to look at the answer.
 */
import { useMutation, useQueries, useQueryClient } from '@tanstack/react-query'
import { ArrowUpFromLine, Undo2 } from 'lucide-react'
import type { BatchUpdateItem, BatchUpdateRun } from '#common/git/batch-update.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { countBatchRun, latestBatchRunQuery } from './batch-runs.ts'
import styles from './cleanup.module.css'

/**
 * Also part of a translation key: `push` leads to `settings.worktrees.update.pushFailed` when the
 * action fails.
 */
type ItemAction = 'push' | 'rollback'

/** Pushes or takes back single updates. Answers what failed. */
function useBatchItemAction() {
  const { sync } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    async mutationFn({
      mode,
      chosen,
    }: {
      mode: ItemAction
      chosen: readonly [runId: string, item: BatchUpdateItem][]
    }) {
      // Collected so that one failing item doesn't stop those after it. The mutation then resolves
      // even if every item failed.
      const failures: { worktreeId: string; error: Error }[] = []
      for (const [runId, { worktreeId, rollback }] of chosen) {
        try {
          // Awaited in turn, so two items of one call are never acted on at the same time.
          await (mode === 'push' ? sync.pushBatchItem(runId, worktreeId) : sync.rollbackBatchItem(runId, worktreeId))
          // The path of the repository is known only from `rollback`. Without it the action has
          // still succeeded, but no cached state can be marked as outdated here.
          if (!rollback) continue
          const { repoPath } = rollback
          // Both actions change what these reads told. The new reads aren't waited for, so the
          // buttons come free as soon as the action itself is done.
          for (const queryKey of [
            queryKeys.syncStatusRoot(repoPath),
            queryKeys.gitStatus(repoPath),
            queryKeys.gitBranches(repoPath),
          ])
            void queryClient.invalidateQueries({ queryKey })
        } catch (err) {
          failures.push({ worktreeId, error: err as Error })
        }
      }
      return failures
    },
  })
}

/** The last update of each repository, until the person dismisses it. */
export function BatchUpdateResults({ repos }: { repos: readonly { id: string; name: string }[] }) {
  const t = useTranslation()
  const client = useBackendClient()
  // One read per repository, in the order of `repos`; `shown` pairs them up again by index.
  const reads = useQueries({ queries: repos.map(({ id }) => latestBatchRunQuery(client, id)) })
  const { mutateAsync: act, isPending } = useBatchItemAction()
  const { mutate: dismiss } = useMutation({
    async mutationFn(runs: readonly BatchUpdateRun[]) {
      // The first dismissal that rejects ends the loop, so the runs after it aren't dismissed, and
      // the error toast appears.
      for (const { id } of runs) await client.sync.dismissBatchUpdateRun(id)
    },
    onError: (cause) => toast.error({ title: t('settings.worktrees.update.dismissFailed'), cause }),
  })
  // A repository drops out while its read has no data, when it has no run, or when its run was
  // dismissed.
  const shown = repos.flatMap(({ name }, index) => {
    const run = reads[index]?.data
    return run && !run.dismissed ? [{ name, run }] : []
  })
  // Stands after all the hooks, so each render calls the same hooks whether or not there is
  // something to show.
  if (shown.length === 0) return null
  const runs = shown.map(({ run }) => run)
  // One running repository is enough to hold back the counts and the dismiss button for all of
  // them.
  const isRunning = runs.some(({ state }) => state === 'running')
  async function actOn(mode: ItemAction, runId: string, item: BatchUpdateItem): Promise<void> {
    // With a single chosen item there is at most one failure, and `failed` is undefined when it
    // went well.
    const [failed] = await act({ mode, chosen: [[runId, item]] })
    if (!failed) return
    toast.error({ title: t(`settings.worktrees.update.${mode}Failed`), cause: failed.error })
  }
  return (
    <section aria-label={t('settings.worktrees.update.results')} aria-busy={isPending} className={styles.results}>
      <header>
        {isRunning && <Spinner size="sm" />}
        <p role="status">{isRunning ? t('settings.worktrees.update.running') : countsText(t, runs)}</p>
        {!isRunning && (
          <Button size="xs" variant="ghost" onClick={() => dismiss(runs)}>
            {t('settings.worktrees.update.dismiss')}
          </Button>
        )}
      </header>
      {shown.map(({ name, run }) => (
        <ul key={run.id} aria-label={name} className={styles.plan}>
          {run.items.map((item) => (
            <li key={item.worktreeId}>
              <strong>{item.branch ?? baseName(item.path)}</strong>
              <span>{batchItemText(t, item)}</span>
              {run.state === 'completed' && item.status === 'updated' && !item.rolledBack && (
                <>
                  {item.push === 'not-requested' && item.upstream && (
                    <IconButton
                      size="xs"
                      label={t('settings.worktrees.update.pushItem')}
                      disabled={isPending}
                      onClick={() => void actOn('push', run.id, item)}
                    >
                      <ArrowUpFromLine aria-hidden />
                    </IconButton>
                  )}
                  {item.rollback && (
                    <IconButton
                      size="xs"
                      label={t('settings.worktrees.update.rollbackItem')}
                      disabled={isPending}
                      onClick={() => void actOn('rollback', run.id, item)}
                    >
                      <Undo2 aria-hidden />
                    </IconButton>
                  )}
                </>
              )}
            </li>
          ))}
        </ul>
      ))}
    </section>
  )
}

/**
 * Sums up the runs in one line and leaves out what didn't occur: counts of 3, 0 and 1 give two
 * texts. The `unit` list type joins them in the manner of the locale without a word such as "and".
 */
function countsText(t: Translator, runs: readonly BatchUpdateRun[]): string {
  // `Object.entries` widens the names to strings; the cast restores them, so that the translation
  // keys below are checked.
  const counts = Object.entries(countBatchRun(runs)) as [keyof ReturnType<typeof countBatchRun>, number][]
  const texts = counts.flatMap(([name, count]) =>
    count > 0 ? [t(`settings.worktrees.update.count.${name}`, { count })] : [],
  )
  return new Intl.ListFormat(t.locale, { type: 'unit' }).format(texts)
}

/**
 * The order of the checks matters. A rollback outranks whatever the status says, then come skipped
 * items, then the message of a failure, and at last the status followed by what became of the
 * push.
 */
export function batchItemText(
  t: Translator,
  { status, reason, message, push, base, rolledBack }: BatchUpdateItem,
): string {
  if (rolledBack) {
    // Taking an update back doesn't undo its push here, so for a pushed or published one the text
    // speaks of this place only.
    const isOnRemote = push === 'pushed' || push === 'published'
    return t(isOnRemote ? 'settings.worktrees.update.rolledBackHere' : 'settings.worktrees.update.rolledBack')
  }
  // One that had nothing to get may have been published all the same.
  const hasAll = status === 'updated' || (reason === 'up-to-date' && push !== 'not-requested')
  // A skipped item with `up-to-date` and `not-requested` ends here as up to date. With `published`
  // instead, `hasAll` is true, so it goes on and reads as updated, followed by the text for
  // `published`.
  if (status === 'skipped' && reason !== null && !hasAll)
    return reason === 'up-to-date'
      ? t('settings.worktrees.update.upToDate')
      : t(`settings.worktrees.update.reason.${reason}`)
  // The item's own message says more than the general status text, which serves only when there is
  // no message.
  if (message && (status === 'failed' || status === 'conflict')) return message
  // `hasAll` can hold for a skipped item, so its status is replaced by `updated` in the key.
  const what = t(`settings.worktrees.update.status.${hasAll ? 'updated' : status}`, { base: base ?? '' })
  if (!hasAll || push === 'not-requested') return what
  // A rejected push shows its own message if it has one; all other cases, and a rejection without
  // a message, use the translated text.
  return `${what} ${(push === 'push-rejected' && message) || t(`settings.worktrees.update.pushed.${push}`)}`
}
