/*
 * Shows how the branch of one worktree stands to its remote and its merge target, and offers the
 * steps that follow from that. The outer component reads git's status and the comparison with the
 * target, and hands over to the loaded part once there is a status and the comparison has either
 * arrived or failed. The loaded part derives a road from both reads, which gives it the layout,
 * the next step and the actions for the rows. It also holds the state that the rows share: the
 * open update, the rename dialog and the place of the keyboard focus.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { fetchAnew, useRepositoryRemoteFetch, wasFetched } from '../data/remote-fetches.ts'
import { useSyncDetect, type BranchComparison } from '#ui/work/git/sync-reads.ts'
import { useWorktreeStatuses } from '#ui/work/git/worktree-reads.ts'
import { useOperationActions } from '#ui/work/git/use-operation-actions.tsx'
import { RenameBranchDialog } from './rename-branch-dialog.tsx'
import { ArchiveTaskButton, RemoteStepButton } from './step-buttons.tsx'
import { SyncMenu } from './sync-menu.tsx'
import { PausedOperationNotice, PullRequestRow, ReadProblem, RemoteRow, SyncRow, TargetRow } from './sync-rows.tsx'
import { useUpdateRequests } from './update/update-requests.ts'
import { UpdateView } from './update/update-view.tsx'
import { useBranchRoad } from './use-branch-road.ts'
import styles from './sync-area.module.css'

export interface SyncAreaProps {
  /** Null for a repository that is shown without a task. */
  taskId: string | null
  worktree: ChangesWorktree
  /** Shows what came onto the branch's target. Null where that can't be shown. */
  onSeeIncoming: (() => void) | null
  /** Shows a conflicting file where it can be resolved. Null where that can't be shown. */
  onResolve: ((path: string) => void) | null
}

/** How a worktree's branch stands to its remote and its target, above its changes, and what to do about that. */
export function SyncArea(props: SyncAreaProps) {
  const t = useTranslation()
  const { path } = props.worktree
  const read = useWorktreeStatuses([{ id: path, path }])
  // The path serves as the id in the request, so the answer is found under the same path.
  const status = read.loaded.get(path)
  const detect = useSyncDetect(path)
  // Without a status nothing below can be drawn. A failed comparison doesn't hold the area back:
  // it goes on with detection undefined and shows the error in a row of its own. A failed status
  // read shows its problem here, but only while there is no status to draw from.
  if (!status || (detect.isPending && !detect.isError)) {
    return (
      <section className={styles.area} aria-label={t('sync.areaLabel')}>
        {read.error ? (
          <ReadProblem title={t('sync.statusFailed')} error={read.error} onRetry={read.retry} />
        ) : (
          <LoadingStatus label={t('worktreeTab.sync.loading')} />
        )}
      </section>
    )
  }
  return (
    <LoadedSyncArea
      {...props}
      status={status}
      detection={detect.data}
      detectError={detect.error}
      onRetryDetect={() => void detect.refetch()}
    />
  )
}

/**
 * Fetches the repository anew each time isReason goes from false to true, not for as long as it
 * stays true.
 */
function useFetchOnceTrue(repoId: string, isReason: boolean): void {
  const { git } = useBackendClient()
  // Starts with the value of the first render, so an area that mounts with the reason already true
  // doesn't fetch. For the values false, true, true, false, true it fetches at the second and the
  // fifth.
  const wasReason = useRef(isReason)
  useEffect(() => {
    if (isReason && !wasReason.current) fetchAnew(git, repoId)
    // Must come after the comparison above, which needs the value of the run before.
    wasReason.current = isReason
  }, [git, repoId, isReason])
}

interface LoadedProps extends SyncAreaProps {
  status: StatusAnswer
  detection: BranchComparison | undefined
  detectError: Error | null
  onRetryDetect: () => void
}

function LoadedSyncArea(props: LoadedProps) {
  const { taskId, worktree, status, detection, detectError, onRetryDetect, onSeeIncoming, onResolve } = props
  const { path, repoId } = worktree
  const t = useTranslation()
  // A failed comparison is passed on as a flag, since an undefined detection alone doesn't tell
  // why it is missing.
  const road = useBranchRoad({ taskId, worktree, status, detection, detectFailed: detectError !== null })
  const { repoPath, summary, layout, actions, ownPullRequests, pullRequest, doneTask } = road
  // Also where nothing is left to do: that holds only for what is known of the remote.
  const remoteFetch = useRepositoryRemoteFetch([repoId], () => {})
  // Its host has merged it, and git knows nothing of that yet.
  const isBehindHost = ownPullRequests.some(({ merged }) => merged) && detection?.landed === null
  // A fetch can bring the merge that the host already knows of. Landed must be null, which means
  // compared and not found: with no comparison at all it is undefined, and nothing is fetched.
  // Without commits of its own the branch has nothing that could have landed.
  useFetchOnceTrue(repoId, isBehindHost && (summary.commits?.count ?? 0) > 0)
  const operations = useOperationActions(path, { showsFiles: true })
  const area = useRef<HTMLElement>(null)
  const update = useUpdateRequests(worktree.worktreeId, area)
  const [isRenaming, setRenaming] = useState(false)
  // Part of the key of the update view, together with the branch. When either changes, the view is
  // mounted afresh and carries no state over from the update before.
  const [showsLast, setShowsLast] = useState(false)
  // True shows the last update again, false begins with a new one. The menu passes true while an
  // update can be undone, and the target's row always passes false.
  const openUpdate = (last: boolean) => {
    setShowsLast(last)
    update.open('rebase')
  }
  // The element inside the area that has focus, or null. It is a ref because a change of focus
  // needs no new render.
  const focused = useRef<Element>(null)
  // Runs after every render, as it has no dependency list, since any render may take the focused
  // button away. Null and an element still in the page both end it at the first line. Only an
  // element that has left the page goes on, and focus moves only if nothing else has taken it by
  // then.
  useEffect(() => {
    if (focused.current?.isConnected !== false) return
    focused.current = null
    // A step that is done takes its button along. What else there is to do stands in the menu.
    if (isFocusLost()) area.current?.querySelector<HTMLElement>('[aria-haspopup="menu"]')?.focus()
  })
  // What git has stopped comes first.
  const isUpdating = update.operation !== null && !status.detached && !status.operation
  // An open update says itself what comes next, until nothing is left to bring.
  const next = isUpdating && (summary.mergeTarget?.behind ?? 0) > 0 ? null : road.next
  // Without a remote there is only the target to tell of.
  const isLocal = actions.hasNoRemote && summary.mergeTarget !== undefined
  // Made once up here because its place depends on the state: the single line, the remote's row,
  // the row of a detached head, or the target's row where there is no remote.
  const menu = (
    <SyncMenu
      path={path}
      actions={actions}
      onUpdate={() => openUpdate(actions.canUndoUpdate)}
      onRename={() => setRenaming(true)}
    />
  )
  // The notice of a stopped operation stands above either layout. After an abort its buttons may
  // be gone, so focus goes to the first button that the area then has.
  return (
    <section
      ref={area}
      className={styles.area}
      aria-label={t('sync.areaLabel')}
      onFocus={({ currentTarget, target }) => (focused.current = currentTarget.contains(target) ? target : null)}
      onBlur={() => (focused.current = null)}
    >
      {status.operation && (
        <PausedOperationNotice
          path={path}
          status={status}
          onResolve={onResolve}
          onContinue={operations.onContinue}
          onAbort={() => operations.onAbort(() => area.current?.querySelector('button')?.focus())}
        />
      )}
      {layout.kind === 'one-line' ? (
        <SyncRow
          icon={<CircleCheck aria-hidden className={iconClass(undefined, styles.done)} />}
          name={
            layout.oneLine === 'merged' && summary.mergeTarget
              ? t('sync.oneLine.merged', { target: summary.mergeTarget.target })
              : t(layout.oneLine === 'merged' ? 'sync.oneLine.mergedSomewhere' : 'sync.oneLine.nothingYet')
          }
          actions={
            <>
              {next === 'remote' && <RemoteStepButton actions={actions} isNext />}
              {next === 'archive' && doneTask && <ArchiveTaskButton task={doneTask} />}
              {menu}
            </>
          }
        />
      ) : (
        <>
          {!status.detached && !isLocal && (
            <RemoteRow remoteFetch={remoteFetch} actions={actions} menu={menu} isUpdating={isUpdating} next={next} />
          )}
          {status.detached && !status.operation && (
            <SyncRow
              icon={<TriangleAlert aria-hidden className={iconClass(undefined, styles.warning)} />}
              name={t('git.pullDetachedTooltip')}
              actions={menu}
            />
          )}
          {summary.mergeTarget && (
            <TargetRow
              path={path}
              target={summary.mergeTarget}
              isFetched={wasFetched(summary.mergeTarget.target, remoteFetch.failures, actions.remotes)}
              isLocal={isLocal}
              onSeeIncoming={onSeeIncoming}
              onUpdate={status.operation ? null : () => (isUpdating ? update.close() : openUpdate(false))}
              isOpen={isUpdating}
              menu={isLocal && menu}
              next={next}
            />
          )}
          {pullRequest && <PullRequestRow pullRequest={pullRequest} next={next} />}
          {detectError && <ReadProblem title={t('sync.detectFailed')} error={detectError} onRetry={onRetryDetect} />}
        </>
      )}
      {isUpdating && update.operation !== null && (
        <UpdateView
          key={`${status.branch} ${showsLast}`}
          showsLast={showsLast}
          worktreePath={path}
          branch={status.branch}
          detection={detection}
          preferredOperation={update.operation}
          onRunningChange={() => {}}
          onClose={update.close}
        />
      )}
      {isRenaming && (
        <RenameBranchDialog
          path={path}
          repoPath={repoPath}
          branch={status.branch}
          upstream={actions.remote.upstream}
          openPullRequest={ownPullRequests.find(({ open }) => open)?.number ?? null}
          onClose={() => setRenaming(false)}
        />
      )}
      {actions.push.dialog}
      {operations.dialog}
    </section>
  )
}
