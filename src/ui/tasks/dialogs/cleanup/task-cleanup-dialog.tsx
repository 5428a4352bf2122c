/*
 * Asks what goes along with tasks that are archived or deleted, then has it done. Guards, choices
 * and decisions on single worktrees pass through `cleanupSelection`, and the rows, warnings and
 * ending programs are worked out from its result on each render. A change of choice goes through
 * `update`, a tick through `decideOn`. `confirm` inspects again if work would be lost, then hands
 * the selection to `useRetireTasks` by way of `cleanupOptions`. The dialog cannot be dismissed
 * during that, and Cancel stops the run once there is progress.
 */
import { useId, useState } from 'react'
import { listLosses, type WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BusyTerminal } from '#common/terminal/calls.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { baseName } from '#common/text/base-name.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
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
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { losesWork } from '#ui/changes/worktrees/deletion-plan.ts'
import { DeletionSummary } from '#ui/changes/worktrees/deletion-summary.tsx'
import {
  DeletionCheckStatus,
  FateTags,
  KeptFilesNote,
  LockedWorktreeLine,
  UnsafeDeletionText,
} from '#ui/changes/worktrees/deletion-views.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useBusyTerminals, useTasksWorktreeGuards } from '#ui/work/tasks/task-worktrees.ts'
import { EndingPrograms } from '#ui/tasks/resources/worktrees/ending-programs.tsx'
import dialogStyles from '#ui/work/tasks/dialogs.module.css'
import { cleanupOptions, cleanupSelection, type CleanupRow } from './cleanup-selection.ts'
import styles from './cleanup.module.css'
import { useRememberedCleanupChoices, type CleanupChoices } from './remembered-choices.ts'
import { useRetireTasks } from './use-retire-tasks.ts'

export interface TaskCleanupDialogProps {
  operation: 'archive' | 'delete'
  tasks: readonly Pick<TaskSummary, 'id' | 'name'>[]
  onClose: () => void
  /** Runs once the tasks are archived or gone. */
  onDone?: (() => void) | undefined
}

const noGuards: readonly WorktreeDeletionGuard[] = []
/**
 * Not changed in place: each edit of the decisions builds a new map, so one empty map can serve as
 * the start for every dialog.
 */
const noDecisions: ReadonlyMap<string, boolean> = new Map()

/** Archives or deletes tasks, and asks before what becomes of their worktrees and branches. */
export function TaskCleanupDialog({ operation, tasks, onClose, onDone }: TaskCleanupDialogProps) {
  const t = useTranslation()
  const taskIds = tasks.map(({ id }) => id)
  // The operation is part of the key, so archiving and deleting remember their choices apart from
  // each other.
  const remembered = useRememberedCleanupChoices(operation)
  // Unset until the person changes something. From then on it wins over what was remembered.
  const [changed, change] = useState<CleanupChoices>()
  // By the ids of worktrees. A missing entry is not a no: it leaves the worktree to the default of
  // `cleanupSelection`.
  const [decisions, decide] = useState(noDecisions)
  // The last check before the deletion failed, or found another risk than the one on screen.
  const [hasNews, setNews] = useState(false)
  const inspection = useTasksWorktreeGuards(taskIds)
  const retirement = useRetireTasks(operation)
  const [isChecking, setChecking] = useState(false)

  const choices = changed ?? remembered.value
  // The answer is grouped by task. A worktree listed under two tasks comes twice here, and
  // `cleanupSelection` makes one row of it by its id.
  const guards = inspection.data ? Object.values(inspection.data).flat() : noGuards
  // Takes guards and choices as arguments, so that `confirm` can put fresh guards through the same
  // decisions.
  const select = (from: readonly WorktreeDeletionGuard[], by: CleanupChoices) =>
    cleanupSelection(from, taskIds, by, decisions)
  // A failed inspection counts as finished, too: the tasks can still go, only without their
  // worktrees.
  const isInspected = inspection.isError || inspection.data !== undefined
  const worktreeIds = guards.map(({ worktreeId }) => worktreeId)
  const terminals = useBusyTerminals({ taskIds, worktreeIds }, isInspected)
  const isReady = choices !== undefined && isInspected && !terminals.isPending
  // After a failure no row is chosen, whatever was ticked, because `deleteWorktrees: false`
  // outweighs the decisions.
  const selection = choices && select(guards, inspection.isError ? { ...choices, deleteWorktrees: false } : choices)
  const going = selection?.rows.flatMap(({ guard, chosen }) => (chosen ? guard : [])) ?? []
  // A terminal ends with its task or with the worktree it runs in. One that has no task, in a
  // worktree that stays, goes on.
  const goesWith = ({ taskId, worktreeId }: BusyTerminal) =>
    (taskId !== null && taskIds.includes(taskId)) || going.some((guard) => guard.worktreeId === worktreeId)
  const ending = terminals.data?.filter(goesWith) ?? []
  // Narrower than `going`: a worktree that goes without a loss needs neither the warning nor the
  // second inspection.
  const lost = selection?.rows.filter((row) => row.chosen && row.fates.some(losesWork)) ?? []

  function update(next: Partial<CleanupChoices>) {
    if (!choices) return
    const after = { ...choices, ...next }
    // Say `listLosses` names one loss for a worktree while its branch stays, and two once the
    // branch goes. Turning the choice on gives 2 > 1, so the earlier yes is outdated. Turning it
    // off gives 1 > 2, and the yes stands.
    const countLosses = (guard: WorktreeDeletionGuard, { deleteBranches }: CleanupChoices) =>
      listLosses(guard, { deleteBranch: deleteBranches }).length
    // Whoever has agreed to lose uncommitted files has not agreed to lose the commits of the branch, too.
    const losesMore = (guard: WorktreeDeletionGuard) => countLosses(guard, after) > countLosses(guard, choices)
    const outdated = new Set(guards.filter(losesMore).map(({ worktreeId }) => worktreeId))
    // Only a yes is withdrawn, as a no agrees to no loss. The worktree falls back to its default,
    // so one at risk is unticked until the person ticks it again.
    decide(new Map([...decisions].filter(([id, chosen]) => !chosen || !outdated.has(id))))
    change(after)
  }

  const rows = selection?.rows ?? []
  // A single worktree gets no box of its own: the general one decides on it.
  const only = rows.length === 1 ? rows[0] : undefined
  // Starts from the latest map, not from the one of this render, so it can follow `update` in the
  // same event and keep what that has just set.
  const decideOn = ({ guard }: CleanupRow, chosen: boolean) =>
    decide((before) => new Map(before).set(guard.worktreeId, chosen))

  // Works with the selection of the render in which the button was clicked. It ends early, with
  // the dialog still open, if the risk has changed or if the run does not report success.
  async function confirm(): Promise<void> {
    if (!choices || !selection || isChecking) return
    // Those that hold more by then are kept, so it is better to say so before the tasks are gone.
    if (lost.length > 0) {
      setChecking(true)
      const { data, isError } = await inspection.refetch()
      setChecking(false)
      // The choices and decisions are the old ones, so a difference can only come from the
      // worktrees. A failed inspection gives nothing to compare, and counts as a difference.
      const now = !isError && data && select(Object.values(data).flat(), choices)
      const isSame = now && describeRisk(now.rows) === describeRisk(selection.rows)
      // Also takes away the notice of an earlier try. After a difference the person sees the new
      // state and has to confirm again.
      setNews(!isSame)
      if (!isSame) return
    }
    // After a failed inspection the choices had no effect, so they do not replace those from last
    // time.
    if (!inspection.isError) remembered.remember(choices)
    // The selection and guards are those that were on screen, not the ones just fetched, so the
    // agreement covers no more than the person saw.
    if (!(await retirement.run(taskIds, cleanupOptions(selection, choices, ending), guards))) return
    onClose()
    onDone?.()
  }

  // Repositories are named in the rows only if there is more than one to tell apart.
  const severalRepos = new Set(guards.map(({ repoId }) => repoId)).size > 1
  const repoNames = repoDisplayNames(useRepositoryList().data ?? [])
  const { progress } = retirement
  const isPending = isChecking || retirement.isPending
  const count = tasks.length
  const name = tasks[0]?.name ?? ''
  const title =
    count === 1 ? t(`taskCleanup.${operation}.title`, { name }) : t(`taskCleanup.${operation}.titleMany`, { count })
  return (
    <Dialog open onOpenChange={(next) => !next && !isPending && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{t(`taskCleanup.${operation}.body`, { count })}</DialogDescription>
        </DialogHeader>
        {!isReady && <DeletionCheckStatus label={t('taskCleanup.checking')} />}
        {inspection.isError && (
          <p role="alert" className={styles.failed}>
            {t('taskCleanup.checkFailed', { reason: inspection.error.message })}
            <Button variant="ghost" size="xs" loading={inspection.isFetching} onClick={() => void inspection.refetch()}>
              {t('agent.error.tryAgain')}
            </Button>
          </p>
        )}
        {choices && selection && selection.rows.length + selection.kept.length > 0 && (
          <div className={styles.worktrees}>
            {rows.length > 0 && (
              <Choice
                label={t('taskCleanup.deleteWorktrees', { count: rows.length })}
                checked={only ? only.chosen : choices.deleteWorktrees}
                onChange={(deleteWorktrees) => {
                  // Has to run before `decideOn`: it sets a whole new map made from the decisions
                  // of this render, which would wipe out a tick set just before.
                  update({ deleteWorktrees })
                  // Offering the deletion is not enough for a worktree that holds work, since it
                  // stays by default. The only box there is must therefore record the person's
                  // decision as well.
                  if (only) decideOn(only, deleteWorktrees)
                }}
              />
            )}
            <ul className={styles.list}>
              {rows.map((row) => (
                <WorktreeRow
                  key={row.guard.worktreeId}
                  row={row}
                  repoName={severalRepos ? repoNames.get(row.guard.repoId) : undefined}
                  isOffered={choices.deleteWorktrees}
                  onChange={only ? null : (chosen) => decideOn(row, chosen)}
                />
              ))}
              {selection.kept.map((guard) => (
                <KeptWorktree key={guard.worktreeId} guard={guard} taskIds={taskIds} />
              ))}
            </ul>
            {choices.deleteWorktrees && rows.some(({ guard }) => guard.branch !== null) && (
              <div className={styles.branches}>
                <Choice
                  label={t('taskCleanup.deleteBranches', { count: rows.length })}
                  checked={choices.deleteBranches}
                  onChange={(deleteBranches) => update({ deleteBranches })}
                />
                {choices.deleteBranches && (
                  <Choice
                    label={t('taskCleanup.deleteRemoteBranches')}
                    help={t('taskCleanup.deleteRemoteBranchesHelp')}
                    checked={choices.deleteRemoteBranches}
                    onChange={(deleteRemoteBranches) => update({ deleteRemoteBranches })}
                  />
                )}
              </div>
            )}
          </div>
        )}
        {choices?.deleteWorktrees && selection && rows.length > 1 && lost.length === 0 && (
          <DeletionSummary plan={{ ...selection, atRisk: rows.filter((row) => row.atRisk) }} deletesUnsafe={false} />
        )}
        {choices?.deleteWorktrees && only?.atRisk && !only.chosen && (
          <p role="status" className={styles.stays}>
            {t('taskCleanup.holdsWork')}
          </p>
        )}
        {going.length > 0 && <KeptFilesNote guards={going} />}
        <EndingPrograms terminals={ending} />
        {lost.length > 0 && (
          <DialogWarning role="status">
            <span>
              <UnsafeDeletionText rows={lost} />
            </span>
          </DialogWarning>
        )}
        {hasNews && <p role="alert">{t('taskCleanup.changed')}</p>}
        {progress && <p role="status">{t('taskCleanup.progress', { done: progress.done, total: progress.total })}</p>}
        <DialogFooter>
          <Button onClick={progress?.cancel ?? onClose} disabled={isPending && !progress}>
            {t('common.cancel')}
          </Button>
          <Button
            variant={operation === 'delete' || lost.length > 0 ? 'destructive' : 'primary'}
            aria-disabled={!isReady}
            loading={isPending}
            onClick={() => void confirm()}
          >
            {t(`taskCleanup.${operation}.confirm`)}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** Differs when the person would agree to something else. */
const describeRisk = (rows: readonly CleanupRow[]): string =>
  JSON.stringify(
    rows
      .filter(({ chosen }) => chosen)
      .map(({ guard, fates }) => ({ id: guard.worktreeId, fates }))
      .toSorted((one, other) => one.id.localeCompare(other.id)),
  )

interface ChoiceProps {
  label: string
  help?: string
  checked: boolean
  onChange: (checked: boolean) => void
}

/**
 * The help is inside the label, so a click on it toggles the box too. Anything but a plain `true`
 * from the checkbox counts as off.
 */
const Choice = ({ label, help, checked, onChange }: ChoiceProps) => (
  <label className={dialogStyles.check}>
    <Checkbox checked={checked} onCheckedChange={(next) => onChange(next === true)} />
    <span>
      {label}
      {help && <span className={styles.help}>{help}</span>}
    </span>
  </label>
)

/**
 * Without a branch the folder gives the name: `/w/cart` becomes `cart`.
 */
const nameOf = ({ branch, worktreePath }: WorktreeDeletionGuard) => branch ?? baseName(worktreePath)

interface WorktreeRowProps {
  row: CleanupRow
  /** Where worktrees of several repositories are listed. */
  repoName: string | undefined
  /** Worktrees are deleted at all. */
  isOffered: boolean
  /** Null for the only one: whether worktrees are deleted decides on it. */
  onChange: ((chosen: boolean) => void) | null
}

/**
 * The ids tie the box to its name and its fates for screen readers, and `useId` keeps them apart
 * between rows. While no worktrees are deleted, the box is disabled and empty, but the decision
 * behind it is kept and shows again once they are.
 */
function WorktreeRow({ row: { guard, fates, chosen }, repoName, isOffered, onChange }: WorktreeRowProps) {
  const t = useTranslation()
  const id = useId()
  return (
    <li className={styles.row}>
      {onChange && (
        <Checkbox
          size="sm"
          aria-labelledby={`${id}-name`}
          aria-describedby={`${id}-fates`}
          checked={chosen}
          disabled={!isOffered}
          onCheckedChange={(next) => onChange(next === true)}
        />
      )}
      <span id={`${id}-name`} title={guard.worktreePath} className={styles.name}>
        {nameOf(guard)} {repoName && <span className={styles.stays}>{repoName}</span>}
      </span>
      <span id={`${id}-fates`} className={styles.tags}>
        {guard.madeByHand && <span className={styles.stays}>{t('taskCleanup.madeByHand')}</span>}
        <FateTags fates={fates} />
      </span>
    </li>
  )
}

/**
 * Says why a worktree cannot be chosen. A task that still uses it comes before a lock, and with
 * neither there is only the name.
 */
function KeptWorktree({ guard, taskIds }: { guard: WorktreeDeletionGuard; taskIds: readonly string[] }) {
  const t = useTranslation()
  const { lock, otherTasks, worktreePath } = guard
  // Names the first task that stays; further ones are not mentioned.
  const other = otherTasks.find(({ taskId }) => !taskIds.includes(taskId))
  return (
    <li className={styles.row}>
      <span title={worktreePath} className={styles.name}>
        {nameOf(guard)}
      </span>
      <span className={styles.stays}>
        {other ? t('taskCleanup.keptShared', { name: other.taskName }) : lock && <LockedWorktreeLine lock={lock} />}
      </span>
    </li>
  )
}
