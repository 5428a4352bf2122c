/*
 * Offers at most one main action for a worktree's branch, chosen by useBranchRoad from the git
 * status and the sync detection. The outer component waits for those reads and draws nothing until
 * they are in; the inner one maps the chosen step to its button. Steps that concern conflicts also
 * depend on which files are shown, and go back to the owner through its callbacks.
 */
import type { StatusAnswer } from '#common/git/status.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { useSyncDetect } from '#ui/work/git/sync-reads.ts'
import { operationNameKeys, useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { useIsGitWriting } from '#ui/work/git/git-writes.ts'
import { useOperationActions } from '#ui/work/git/use-operation-actions.tsx'
import { ArchiveTaskButton, PullRequestButton, RemoteStepButton } from './step-buttons.tsx'
import { useWorktreeUpdate } from './update/use-worktree-update.tsx'
import { useBranchRoad, type BranchRoadFacts } from './use-branch-road.ts'

export interface NextStepButtonProps {
  taskId: string | null
  worktree: ChangesWorktree
  /** The files that the person looks at. */
  shownPaths: readonly string[]
  /** Shows a conflicting file where it can be resolved. */
  onResolve: (path: string) => void
  /** Null while what was edited isn't saved: that comes first, and has its own button. */
  onMarkResolved: ((path: string) => void) | null
}

/** What comes next for a branch, in a view that doesn't tell how the branch stands. A commit has its own button there. */
export function NextStepButton(props: NextStepButtonProps) {
  const { path } = props.worktree
  const status = useWorktreeStatus(path)
  const { data: detection, isError, isPending } = useSyncDetect(path)
  // A detection that failed doesn't hold the button back: the step is then worked out with
  // detectFailed set. Without a status there is nothing to go by, so that one is always waited
  // for.
  if (!status || (isPending && !isError)) return null
  return <LoadedStep {...props} status={status} detection={detection} detectFailed={isError} />
}

/**
 * A component of its own because its hooks need a loaded status, and hooks can't be called after
 * the early return above.
 */
function LoadedStep({ shownPaths, onResolve, onMarkResolved, ...facts }: BranchRoadFacts & NextStepButtonProps) {
  const { next, actions, pullRequest, doneTask } = useBranchRoad(facts)
  const { status, worktree } = facts
  const t = useTranslation()
  const updates = useWorktreeUpdate()
  // Takes the first conflict among the shown files and the first among the rest. With cart.js and
  // price.js in conflict and only price.js shown, shownConflict is price.js and otherConflict is
  // cart.js. Object.groupBy leaves out a group that got no entries, hence the empty defaults. A
  // shown conflict goes first: while it can't be marked yet, no button leads to the other one
  // either.
  const { true: [shownConflict] = [], false: [otherConflict] = [] } = Object.groupBy(status.conflicted, ({ path }) =>
    shownPaths.includes(path) ? 'true' : 'false',
  )
  // The push and update dialogs stand outside the conditions on next, so an open one stays mounted
  // when the step changes beneath it.
  return (
    <>
      {next === 'remote' && <RemoteStepButton actions={actions} isNext size="sm" />}
      {(next === 'propose' || next === 'merge') && pullRequest && (
        <PullRequestButton pullRequest={pullRequest} isNext size="sm" />
      )}
      {next === 'archive' && doneTask && <ArchiveTaskButton task={doneTask} size="sm" />}
      {next === 'update' && <ReviewConflictsButton onClick={() => updates.update(worktree, 'rebase')} />}
      {next === 'resolve' && !shownConflict && otherConflict && (
        <ReviewConflictsButton onClick={() => onResolve(otherConflict.path)} />
      )}
      {next === 'resolve' && shownConflict && onMarkResolved && (
        <Button size="sm" variant="primary" onClick={() => onMarkResolved(shownConflict.path)}>
          {t('changesOverlay.markResolved')}
        </Button>
      )}
      {next === 'continue' && <ContinueButton path={worktree.path} status={status} />}
      {actions.push.dialog}
      {updates.dialog}
    </>
  )
}

function ReviewConflictsButton({ onClick }: { onClick: () => void }) {
  const t = useTranslation()
  return (
    <Button size="sm" variant="primary" onClick={onClick}>
      {t('worktreeTab.sync.reviewConflicts')}
    </Button>
  )
}

/**
 * Must be drawn only while an operation is under way, since its label looks up the name of
 * status.operation without a null check.
 */
function ContinueButton({ path, status }: { path: string; status: StatusAnswer }) {
  const t = useTranslation()
  const { onContinue, dialog } = useOperationActions(path, { showsFiles: true })
  const isGoingOn = useIsGitWriting(path)
  return (
    <>
      <Button size="sm" variant="primary" loading={isGoingOn} onClick={onContinue}>
        {t('worktreePill.operationContinue', { operation: t(operationNameKeys[status.operation!]) })}
      </Button>
      {dialog}
    </>
  )
}
