/*
 * Shows the worktrees and finished branches of all repositories as one list to pick from, and has
 * the picked ones deleted or updated. The entries pass through the filter, are grouped by
 * repository and cut to a number of rows before they are drawn. Picks are kept apart from that as
 * two sets of keys, one for worktrees and one for branches, and are matched against the unfiltered
 * data in each render. The delete button only opens a dialog; once that is confirmed, branches go
 * first and worktrees after them, and the deletion steps tell by toast what was kept.
 */
import { useQueryClient } from '@tanstack/react-query'
import { RefreshCw, Trash2 } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { branchItemId } from '#common/git/batch-update.ts'
import type { WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { baseName } from '#common/text/base-name.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadMoreSentinel } from '#ui/components/primitives/status/load-more-sentinel.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { BatchBar } from '#ui/components/primitives/toolbar/batch-bar.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { losesWork } from '#ui/changes/worktrees/deletion-plan.ts'
import { DeletionSummary } from '#ui/changes/worktrees/deletion-summary.tsx'
import { FateTags, KeptFilesNote } from '#ui/changes/worktrees/deletion-views.tsx'
import { useWorktreeIdleDays } from '#ui/changes/data/worktree-inventory.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTasks, useUnlistedTasks } from '#ui/work/tasks/tasks.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { FailedRead } from '#ui/settings/frame/failed-read.tsx'
import { BatchUpdateDialog, type UpdateTarget } from './batch-update-dialog.tsx'
import { BatchUpdateResults } from './batch-update-results.tsx'
import { BranchRow } from './branch-row.tsx'
import styles from './cleanup.module.css'
import { deleteBranches, type BranchDeletion } from './delete-branches.ts'
import {
  cleanupSummary,
  filterEmptyText,
  filterSelectAllLabel,
  groupCleanupRows,
  isSafe,
  matchesFilter,
  removalPlan,
  takeRows,
  worktreeFilters,
  worktreeLockReason,
  type WorktreeFilter,
} from './inventory-groups.ts'
import { inSteps, runReclaim, type ReclaimProgress } from './reclaim.tsx'
import { branchLandedQuery, useStaleBranches, useWorktreeInventory } from './use-inventory.ts'
import { WorktreeRow } from './worktree-row.tsx'

/**
 * These stand outside the component so that a missing list is the same array in each render. A
 * default written as `[]` in place would be new every time and would make the memos that depend on
 * it run again.
 */
const noRepos: readonly RepoRecord[] = []
const noTasks: readonly TaskSummary[] = []
const noSessions: readonly SessionRecord[] = []
/**
 * Start value of both sets of picks, and what they are reset to. It is shared, so it must not be
 * changed in place; the updaters below build new sets.
 */
const nothing: ReadonlySet<string> = new Set()
/** A repository that was never tidied up has thousands. */
const rowsAtOnce = 100

/**
 * A branch name is unique only within its repository, so the key needs both parts: branch `a` of
 * repository `r` is `r a`. Git allows no space in a branch name, so two different pairs can't end
 * up with the same key.
 */
const branchKey = (repoId: string, name: string) => `${repoId} ${name}`

/** Worktrees and branches that nobody needs any more. */
export function CleanUpView({ title, onBack }: { title: string; onBack: () => void }) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const { data: repos = noRepos } = useRepositoryList()
  const { data: tasks = noTasks } = useTasks()
  const { data: sessions = noSessions } = useAgentSessions()
  const { inventory, entries, error, refetch, refresh, isRefreshing, isInspecting } = useWorktreeInventory()
  const branches = useStaleBranches(repos)
  const { value: idleDays } = useWorktreeIdleDays()
  const [filter, setFilter] = useState<WorktreeFilter>('all')
  // Holds worktree ids, while the set after it holds keys made by `branchKey`. Changing the filter
  // touches neither.
  const [picked, setPicked] = useState(nothing)
  const [pickedBranches, setPickedBranches] = useState(nothing)
  const [asking, ask] = useState<'delete' | 'update' | null>(null)
  const [isBusy, setBusy] = useState(false)
  // Set by `inSteps` while worktrees are being removed. It reports undefined at the end, which
  // takes the progress line off the page again.
  const [progress, setProgress] = useState<ReclaimProgress>()
  // Counts rows across all groups, worktrees and branches alike, not rows for each repository.
  const [rowCount, setRowCount] = useState(rowsAtOnce)

  const names = useMemo(() => repoDisplayNames(repos), [repos])
  const groups = useMemo(() => {
    // `idleDays` matters to the `idle` filter alone: with 14, an entry idle for 14 days matches
    // and one idle for 13 doesn't. An entry with unknown idle time counts as 0 days.
    const shown = entries.filter((entry) => matchesFilter(entry, filter, idleDays))
    // Only a look at everything includes branches without a worktree.
    const rows = new Map([...branches].map(([repoId, own]) => [repoId, filter === 'all' ? own.rows : []]))
    // A repository with neither a matching worktree nor a branch row gets no group. Under a filter
    // other than `all` the branch lists are empty, so a repository that has only branches drops
    // out entirely.
    return groupCleanupRows(shown, names, rows, t.locale)
  }, [entries, branches, names, filter, idleDays, t.locale])
  // Counted over everything, whatever the filter shows. `repos` comes from the worktrees, so a
  // repository that has only branches isn't in that number.
  const counts = useMemo(
    () => ({
      worktrees: entries.length,
      branches: [...branches.values()].reduce((count, { rows }) => count + rows.length, 0),
      repos: new Set(entries.map(({ repoId }) => repoId)).size,
      safe: entries.filter(isSafe).length,
    }),
    [entries, branches],
  )
  // Where nothing could be read, there may be any number of them.
  const isTold = entries.length > 0 || inventory?.unreadableRepos.length === 0
  // One entry that wasn't looked at yet is enough to make this false; the summary then doesn't
  // claim that none is safe. With no entries at all it is true.
  const isInspected = entries.every(({ inspectedAt }) => inspectedAt !== null)
  // Within a group worktrees take their places before branches. With 100 rows, a first group of 80
  // worktrees and 50 branches shows 80 and 20, and later groups wait for the next step.
  const shown = useMemo(() => takeRows(groups, rowCount), [groups, rowCount])
  // Asks for the tasks of the rows on screen alone, so the list of ids grows with `rowCount`
  // instead of covering the whole inventory from the start.
  const archived = useUnlistedTasks(shown.flatMap((group) => group.entries.flatMap(({ taskIds }) => taskIds)))
  const ties = useMemo(
    () => tieTasks(entries, [...tasks, ...archived.values()].filter(isPresent), sessions),
    [entries, tasks, archived, sessions],
  )
  // Works from the previous count, so it needs no dependencies and keeps its identity. The
  // sentinel is keyed by `rowCount` and is therefore mounted anew after each step.
  const showMore = useCallback(() => setRowCount((count) => count + rowsAtOnce), [])
  // Toggles one id: `a` added to {a} gives {}, and `b` added to {a} gives {a, b}. The result is a
  // new set, which React needs to notice the change.
  const pick = useCallback((id: string) => setPicked((ids) => ids.symmetricDifference(new Set([id]))), [])
  const pickBranch = useCallback(
    (repoId: string, name: string) =>
      setPickedBranches((keys) => keys.symmetricDifference(new Set([branchKey(repoId, name)]))),
    [],
  )

  // Read from all entries, not from the filtered groups, so a picked worktree that the filter
  // hides is still counted and deleted. An id whose worktree has left the inventory stays in
  // `picked` but has no effect here.
  const chosen = entries.filter(({ worktreeId }) => picked.has(worktreeId))
  // Carries all the remote copies of each branch. Which of them really go is decided in `remove`,
  // after the person has answered the dialog.
  const deletions = [...branches].flatMap(([repoId, { rows }]) =>
    rows
      .filter(({ name }) => pickedBranches.has(branchKey(repoId, name)))
      .map((row): BranchDeletion => ({ repoId, row, remotes: row.remotes })),
  )
  // What a person made by hand may be their place to work, even when no work is lost with it.
  const isChosenWithAll = (entry: WorktreeInventoryEntry) =>
    !worktreeLockReason(t, entry) && !(filter === 'safe' && entry.guard.madeByHand)
  // Taken from `groups` and not from `shown`, so selecting all reaches rows that aren't drawn yet:
  // with 250 matches and 100 on screen, it picks 250. Branches are never part of it.
  const choosable = groups.flatMap((group) => group.entries).filter(isChosenWithAll)
  const count = chosen.length + deletions.length
  // The total before the cut, which tells whether more rows can be loaded. With 250 rows the count
  // goes 100, 200, 300, and then nothing more is asked for.
  const rowTotal = groups.reduce((sum, { entries: own, branches: rows }) => sum + own.length + rows.length, 0)
  // A branch without a local copy has nothing here to update and is left out. When only such
  // branches are picked, the list is empty and the update button isn't shown.
  const updatable: UpdateTarget[] = [
    ...chosen.map(({ repoId, worktreeId }) => ({ repoId, itemId: worktreeId })),
    ...deletions.flatMap(({ repoId, row }) => (row.local ? [{ repoId, itemId: branchItemId(row.name) }] : [])),
  ]

  // Works on `chosen` and `deletions` as they were in the render whose dialog was confirmed.
  // Clearing picks on the way therefore doesn't change what this run removes.
  async function remove({ withBranches, withRemotes }: RemovalChoices): Promise<void> {
    ask(null)
    setBusy(true)
    if (deletions.length > 0) {
      const targets = deletions.map(({ repoId, row, remotes }): BranchDeletion => {
        // Uses only an answer that is already in the query cache and starts no request. Without
        // one the branch counts as not landed, and `deleteBranches` then deletes it without force,
        // which leaves the decision to git. A landed one is forced, but on the condition that it
        // still is landed.
        const landed = row.merged || (queryClient.getQueryData(branchLandedQuery(git, repoId, row).queryKey) ?? false)
        // One that is only on remotes was chosen as such.
        return { repoId, row: { ...row, landed }, remotes: withRemotes || !row.local ? remotes : [] }
      })
      // Refusals are caught for each branch and shown in a toast, so one that fails keeps neither
      // the other branches nor the worktrees below from their turn.
      await deleteBranches(t, git, targets)
      // Cleared for failed branches too. The toast's button for forcing them carries its own list
      // and doesn't need the picks.
      setPickedBranches(nothing)
    }
    if (chosen.length > 0) {
      await runReclaim(
        chosen,
        { deleteBranches: withBranches },
        {
          t,
          request: inSteps((targets, options) => git.reclaimWorktrees(targets, options), setProgress),
          // Takes off only what really went. Worktrees that were kept stay picked, so the person
          // can act on them again.
          onRemoved: (ids) => setPicked((all) => all.difference(ids)),
          refresh,
        },
      )
    }
    setBusy(false)
  }

  // The error and loading states replace only the lists. The batch bar and the dialogs stand
  // outside that choice and depend on the picks and on `asking` alone.
  return (
    <Subpage title={title} ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}>
      {error ? (
        <FailedRead error={error} retry={refetch} />
      ) : !inventory ? (
        <LoadingStatus label={t('common.loading')} />
      ) : (
        <>
          <div className={styles.toolbar}>
            <p role="status">{isTold && cleanupSummary(t, counts, isInspected)}</p>
            <Button size="sm" loading={isRefreshing || isInspecting} onClick={() => refresh()}>
              <RefreshCw aria-hidden />
              {t('settings.worktrees.refresh')}
            </Button>
          </div>
          {progress && (
            <div className={styles.toolbar}>
              <p role="status">
                {t('settings.worktrees.deleteProgress', { done: countDone(progress, entries), total: progress.total })}
              </p>
              <Button size="sm" loading={progress.isCancelled} onClick={progress.cancel}>
                {t('common.cancel')}
              </Button>
            </div>
          )}
          <BatchUpdateResults repos={repos.map(({ id, name }) => ({ id, name: names.get(id) ?? name }))} />
          <div className={styles.toolbar}>
            <SegmentedControl
              aria-label={t('settings.worktrees.filter')}
              value={filter}
              options={worktreeFilters.map((value) => ({ value, label: t(`settings.worktrees.filter.${value}`) }))}
              onChange={setFilter}
            />
            {choosable.length > 0 && (
              <Button
                size="sm"
                variant="ghost"
                onClick={() => setPicked(new Set([...picked, ...choosable.map(({ worktreeId }) => worktreeId)]))}
              >
                {filterSelectAllLabel(t, filter)}
              </Button>
            )}
          </div>
          {groups.length === 0 && isTold && <p className={styles.idle}>{filterEmptyText(t, filter, isInspected)}</p>}
          {shown.map((group) => (
            <section key={group.repoId} aria-label={group.repoName} className={styles.group}>
              <h3>{group.repoName}</h3>
              <ul>
                {group.entries.map((entry) => (
                  <WorktreeRow
                    key={entry.worktreeId}
                    entry={entry}
                    picked={picked.has(entry.worktreeId)}
                    tasks={ties.get(entry.worktreeId)?.tasks ?? noTasks}
                    sessions={ties.get(entry.worktreeId)?.sessions ?? noSessions}
                    onPick={pick}
                  />
                ))}
                {group.branches.map((row) => (
                  <BranchRow
                    key={row.name}
                    repoId={group.repoId}
                    row={row}
                    base={branches.get(group.repoId)?.base ?? null}
                    picked={pickedBranches.has(branchKey(group.repoId, row.name))}
                    onPick={pickBranch}
                  />
                ))}
              </ul>
            </section>
          ))}
          <LoadMoreSentinel key={rowCount} hasMore={rowCount < rowTotal} onMore={showMore} />
          {inventory.unreadableRepos.map(({ repoId, error: reason }) => (
            <p key={repoId} className={styles.idle}>
              {names.get(repoId) ?? repoId}: {reason}
            </p>
          ))}
        </>
      )}
      <BatchBar
        count={count}
        label={t('settings.worktrees.picked', { count })}
        onClear={() => {
          // Both sets have to be emptied, since `count` adds them up and the bar would otherwise
          // go on counting the rest.
          setPicked(nothing)
          setPickedBranches(nothing)
        }}
      >
        {updatable.length > 0 && <Button onClick={() => ask('update')}>{t('settings.worktrees.update.open')}</Button>}
        <Button variant="destructive" loading={isBusy} onClick={() => ask('delete')}>
          <Trash2 aria-hidden />
          {t('common.delete')}
        </Button>
      </BatchBar>
      {asking === 'update' && <BatchUpdateDialog targets={updatable} onClose={() => ask(null)} />}
      {asking === 'delete' && (
        <RemovalDialog
          worktrees={chosen}
          deletions={deletions}
          onConfirm={(choices) => void remove(choices)}
          onClose={() => ask(null)}
        />
      )}
    </Subpage>
  )
}

/**
 * Counts the worktrees that are done. Among those that are removed side by side, each one that has left the list
 * already counts.
 */
const countDone = ({ done, current }: ReclaimProgress, entries: readonly WorktreeInventoryEntry[]): number =>
  done + new Set(current).difference(new Set(entries.map(({ path }) => path))).size

/**
 * The loose comparison catches null and undefined alike, and the type predicate lets the filtered
 * array pass as one of tasks only.
 */
const isPresent = (task: TaskSummary | null | undefined): task is TaskSummary => task != null

/**
 * What a worktree's row shows about its use. `tieTasks` stores it only when at least one of the
 * lists has something in it; for the others the view falls back to `noTasks` and `noSessions`.
 */
interface Ties {
  tasks: readonly TaskSummary[]
  sessions: readonly SessionRecord[]
}

/** Finds for each worktree the tasks that use it and what runs in it. Lists that stay the same keep their identity. */
function tieTasks(
  entries: readonly WorktreeInventoryEntry[],
  tasks: readonly TaskSummary[],
  sessions: readonly SessionRecord[],
): ReadonlyMap<string, Ties> {
  // If a task is in the list twice, the later one wins. The caller puts those from `archived`
  // last.
  const byId = new Map(tasks.map((task) => [task.id, task]))
  // Sessions are matched by path, character for character, so a session counts only if its path is
  // written as in the inventory. Archived ones are left out.
  const byPath = Map.groupBy(
    sessions.filter(({ archived }) => !archived),
    ({ worktreePath }) => worktreePath,
  )
  return new Map(
    entries.flatMap(({ worktreeId, path, taskIds }) => {
      // An id without a loaded task is dropped: for ids 1 and 2 with only 2 loaded, the row gets
      // one task. The order of `taskIds` is kept.
      const own = taskIds.flatMap((id) => byId.get(id) ?? [])
      const running = byPath.get(path) ?? noSessions
      return own.length > 0 || running.length > 0 ? [[worktreeId, { tasks: own, sessions: running }] as const] : []
    }),
  )
}

interface RemovalChoices {
  /**
   * Concerns the branches checked out in the chosen worktrees, not those picked as rows of their
   * own.
   */
  withBranches: boolean
  /**
   * Concerns copies of branches that also exist locally. A branch that is only on remotes goes
   * whatever this says.
   */
  withRemotes: boolean
}

/**
 * The parent works out both lists anew in each render, so the open dialog follows a refreshed
 * inventory. It is mounted only while the question is asked.
 */
interface RemovalDialogProps {
  worktrees: readonly WorktreeInventoryEntry[]
  deletions: readonly BranchDeletion[]
  onConfirm: (choices: RemovalChoices) => void
  onClose: () => void
}

/** What would lose work here is kept all the same, and told afterwards. Copies on remotes have no such guard. */
function RemovalDialog({ worktrees, deletions, onConfirm, onClose }: RemovalDialogProps) {
  const t = useTranslation()
  // Both choices start over each time the dialog opens. Remote copies need a deliberate tick.
  const [withBranches, setWithBranches] = useState(true)
  const [withRemotes, setWithRemotes] = useState(false)
  // One item for each copy, not for each branch: a branch that is on two remotes gives two.
  const remotes = deletions.flatMap(({ row, remotes: copies }) =>
    copies.map(({ name, merged }) => ({ name, merged, isOnlyThere: row.local === null })),
  )
  // Worked out again when the checkbox changes, since deleting the branch too can lose commits
  // that would otherwise stay. It is undefined while one of the worktrees wasn't inspected; then
  // the list marks nothing as staying and the summary is left out.
  const plan = removalPlan(worktrees, withBranches)
  // Must follow the same rule as `remove`, or the warning would name other copies than those that
  // go. With `a` both local and on a remote and `b` only on a remote, an unticked box gives `b`
  // and a ticked one gives both.
  const going = remotes.filter(({ isOnlyThere }) => withRemotes || isOnlyThere)
  // Includes worktrees that are merely locked by a task or have live sessions. Their own `atRisk`
  // is false, which is how the list below chooses between the tags for lost work and the badge for
  // being in use.
  const staying = plan?.atRisk ?? []
  // Keeps a worktree from being listed twice, once as staying and once as going.
  const stayingIds = new Set(staying.map(({ guard }) => guard.worktreeId))
  return (
    <ConfirmDialog
      open
      destructive
      title={t('settings.worktrees.deleteQuestion', { count: worktrees.length + deletions.length })}
      description={t('settings.worktrees.deleteNote')}
      warning={
        going.length > 0 && (
          <>
            {t('settings.worktrees.remotesGo')}
            <ul className={styles.copies}>
              {going.map(({ name, merged }) => (
                <li key={name}>{merged ? name : t('settings.worktrees.notMerged', { name })}</li>
              ))}
            </ul>
          </>
        )
      }
      confirmLabel={t('common.delete')}
      onConfirm={() => onConfirm({ withBranches, withRemotes })}
      onClose={onClose}
    >
      <div className={styles.choices}>
        <ul className={styles.chosen}>
          {staying.map(({ guard, fates, atRisk }) => (
            <li key={guard.worktreeId}>
              <span>{guard.branch ?? baseName(guard.worktreePath)}</span>
              {atRisk ? (
                <FateTags fates={fates.filter(losesWork)} />
              ) : (
                <Badge size="compact" variant="warning">
                  {t('settings.worktrees.inUse')}
                </Badge>
              )}
            </li>
          ))}
          {worktrees
            .filter(({ worktreeId }) => !stayingIds.has(worktreeId))
            .map(({ worktreeId, branch, path, guard }) => (
              <li key={worktreeId}>
                <span>{branch ?? baseName(path)}</span>
                {guard.madeByHand && <Badge size="compact">{t('taskCleanup.madeByHand')}</Badge>}
              </li>
            ))}
          {deletions
            // The warning names those that are only on remotes.
            .filter(({ row }) => row.local !== null)
            .map(({ repoId, row }) => (
              <li key={branchKey(repoId, row.name)}>{row.name}</li>
            ))}
        </ul>
        {plan && <DeletionSummary plan={plan} deletesUnsafe={false} />}
        {worktrees.length > 0 && <KeptFilesNote guards={worktrees.map(({ guard }) => guard)} />}
        {worktrees.some(({ branch }) => branch !== null) && (
          <LabelledCheckbox
            size="sm"
            checked={withBranches}
            onCheckedChange={setWithBranches}
            label={t('settings.worktrees.deleteBranches')}
          />
        )}
        {remotes.some(({ isOnlyThere }) => !isOnlyThere) && (
          <LabelledCheckbox
            size="sm"
            checked={withRemotes}
            onCheckedChange={setWithRemotes}
            label={t('settings.worktrees.deleteRemotes')}
          />
        )}
      </div>
    </ConfirmDialog>
  )
}
