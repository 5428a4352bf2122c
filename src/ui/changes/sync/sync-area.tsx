import { CircleCheck, Cloud, CloudUpload, Eye, GitMerge, TriangleAlert } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton, RefreshButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/session/transcript/rows/messages/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useDefaultBranch } from '#ui/tasks/composer/repo/branch-reads.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { useRepositoryRemoteFetch } from '../data/remote-fetches.ts'
import { useSyncDetect, type BranchComparison } from '../data/sync-reads.ts'
import { operationNameKeys, useWorktreeStatus } from '../data/worktree-git-state.ts'
import { pausedOperationTitle } from '../worktrees/paused-operation.ts'
import { useOperationActions } from '../worktrees/use-operation-actions.tsx'
import { useMergeTargetAnnouncements } from './pickers/merge-target-change.ts'
import { RenameBranchDialog } from './rename-branch-dialog.tsx'
import { AheadBehindLabel } from './status/ahead-behind-label.tsx'
import { summarizeBranch, type MergeTargetSummary } from './status/branch-summary.ts'
import { useOwnPullRequests } from './status/own-pull-requests.ts'
import { chooseSyncLayout } from './status/sync-layout.ts'
import { SyncMenu } from './sync-menu.tsx'
import { UpdateView } from './update/update-view.tsx'
import { useUpdateRequests } from './update/update-requests.ts'
import { useRepositoryForPath } from './use-repository-for-path.ts'
import { useSyncActions, type SyncActions } from './use-sync-actions.tsx'
import styles from './sync-area.module.css'

export interface SyncAreaProps {
  /** Null for a repository that is shown without a task. */
  taskId: string | null
  worktree: ChangesWorktree
  /** Shows what came onto the branch's target. Null where that can't be shown. */
  onSeeIncoming: (() => void) | null
}

/** How a worktree's branch stands to its remote and its target, above its changes, and what to do about that. */
export function SyncArea(props: SyncAreaProps) {
  const t = useTranslation()
  const { path } = props.worktree
  const status = useWorktreeStatus(path)
  const detect = useSyncDetect(path)
  if (!status || (detect.isPending && !detect.isError)) {
    return (
      <section className={styles.area} aria-label={t('sync.areaLabel')}>
        <LoadingStatus label={t('worktreeTab.sync.loading')} />
      </section>
    )
  }
  return <LoadedSyncArea {...props} status={status} detection={detect.data} detectError={detect.error} />
}

interface LoadedProps extends SyncAreaProps {
  status: StatusAnswer
  detection: BranchComparison | undefined
  detectError: Error | null
}

function LoadedSyncArea(props: LoadedProps) {
  const { worktree, status, detection, detectError, onSeeIncoming } = props
  const { path, repoId } = worktree
  const t = useTranslation()
  const repo = useRepositoryForPath(repoId, path)
  const isMain = repo?.path === path
  const { data: defaultBranch } = useDefaultBranch(repo?.path ?? '', isMain)
  const ownPullRequests = useOwnPullRequests(worktree, props.taskId)
  const actions = useSyncActions(path, status, detection)
  const operations = useOperationActions()
  const update = useUpdateRequests(worktree.worktreeId)
  const [isRenaming, setRenaming] = useState(false)
  const area = useRef<HTMLElement>(null)
  const summary = summarizeBranch(status, detection, { detectFailed: detectError !== null })
  const layout = chooseSyncLayout({
    status,
    summary,
    detection,
    detectFailed: detectError !== null,
    operationStopped: status.operation !== undefined,
    ownPullRequests,
    mainOnDefaultBranch: isMain && defaultBranch === status.branch,
  })
  // Without a remote there is only the target to tell of.
  const isLocal = actions.hasNoRemote && summary.mergeTarget !== undefined
  const menu = (
    <SyncMenu path={path} actions={actions} onUpdate={() => update.open('rebase')} onRename={() => setRenaming(true)} />
  )
  return (
    <section ref={area} className={styles.area} aria-label={t('sync.areaLabel')}>
      {status.operation && (
        <PausedOperationNotice
          status={status}
          onContinue={() => operations.onContinue(path)}
          onAbort={() => operations.onAbort(path, () => area.current?.querySelector('button')?.focus())}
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
              <NextRemoteStep actions={actions} onlyPull />
              {menu}
            </>
          }
        />
      ) : (
        <>
          {!status.detached && !isLocal && (
            <RemoteRow repoId={repoId} actions={actions} menu={menu} isUpdating={update.operation !== null} />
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
              onSeeIncoming={onSeeIncoming}
              onUpdate={() => (update.operation === null ? update.open('rebase') : update.close())}
              isOpen={update.operation !== null}
              menu={isLocal && menu}
            />
          )}
          {detectError && (
            <p role="alert" className={styles.problem}>
              {t('sync.detectFailed')} {detectError.message}
            </p>
          )}
        </>
      )}
      {update.operation !== null && !status.detached && (
        <UpdateView
          key={status.branch}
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
          repoPath={repo?.path ?? path}
          branch={status.branch}
          upstream={actions.remote.upstream}
          onClose={() => setRenaming(false)}
        />
      )}
      {actions.push.dialog}
      {operations.dialog}
    </section>
  )
}

interface SyncRowProps {
  icon: ReactNode
  name: string
  detail?: ReactNode
  actions: ReactNode
}

const SyncRow = ({ icon, name, detail, actions }: SyncRowProps) => (
  <div className={styles.row}>
    {icon}
    <span className={styles.text}>
      <TruncationTooltip content={name}>
        <span className={styles.name}>{name}</span>
      </TruncationTooltip>
      {detail && (
        <TruncationTooltip content={detail}>
          <span className={styles.detail}>{detail}</span>
        </TruncationTooltip>
      )}
    </span>
    <span className={styles.actions}>{actions}</span>
  </div>
)

interface RemoteRowProps {
  repoId: string
  actions: SyncActions
  menu: ReactNode
  /** The view of the update pushes too, and takes that back. */
  isUpdating: boolean
}

/** The branch's own place on a remote. */
function RemoteRow({ repoId, actions, menu, isUpdating }: RemoteRowProps) {
  const t = useTranslation()
  const now = useNow()
  const { checkedAt, fetching, fetch } = useRepositoryRemoteFetch([repoId], () => {})
  const { hasNoRemote, remotes, remote, tips } = actions
  const { upstream, goneUpstream, ahead, behind, next } = remote
  const Icon = upstream ? Cloud : CloudUpload
  const checked = checkedAt && messageAgeText(t, new Date(checkedAt).toISOString(), now)
  const isLevel = upstream !== null && ahead === 0 && behind === 0
  return (
    <SyncRow
      icon={<Icon aria-hidden className={iconClass()} />}
      name={
        upstream ??
        (goneUpstream
          ? t('worktreeTab.sync.notOnRemote', { upstream: goneUpstream })
          : t(hasNoRemote ? 'sync.noRemote' : 'worktreeTab.sync.notPublished'))
      }
      detail={isLevel && t('worktreeTab.sync.upToDateShort')}
      actions={
        <>
          {remotes.length > 0 && (
            <RefreshButton
              label={[tips.fetch ?? t('git.fetch'), checked && t('worktreeTab.sync.checked', { time: checked })]
                .filter(Boolean)
                .join(' · ')}
              fetching={fetching || actions.stateOf('fetch') === 'loading'}
              disabled={fetching}
              onClick={() => void fetch(true)}
            />
          )}
          {!(isUpdating && (next === 'push' || next === 'force-push')) && <NextRemoteStep actions={actions} />}
          {menu}
        </>
      }
    />
  )
}

/** The one thing that brings branch and remote together, if they aren't. */
function NextRemoteStep({ actions, onlyPull = false }: { actions: SyncActions; onlyPull?: boolean }) {
  const t = useTranslation()
  const { remote, tips, stateOf, run, busy, target } = actions
  const { next, ahead, behind, upstream, rebased } = remote
  if (next === null || (onlyPull && next !== 'pull')) return null
  const verb = {
    push: t('git.push'),
    pull: t('git.pull'),
    publish: t('worktreeTab.sync.publish'),
    'force-push': t('worktreeTab.sync.forcePush'),
  }[next]
  const rebasedHint =
    rebased && upstream
      ? target
        ? t('worktreeTab.sync.rebasedForcePushHint', { target, upstream })
        : t('worktreeTab.sync.rebasedForcePushHintNoTarget', { upstream })
      : undefined
  const tip = rebasedHint ?? (next === 'pull' ? tips.pull : tips.push)
  const state = stateOf(next)
  return (
    <Button
      size="xs"
      variant="outline"
      title={tip}
      aria-description={tip}
      disabled={busy && state !== 'loading'}
      loading={state === 'loading'}
      onClick={() => run(next)}
    >
      <AheadBehindLabel verb={verb} ahead={ahead} behind={behind} />
    </Button>
  )
}

interface TargetRowProps {
  path: string
  target: MergeTargetSummary
  onSeeIncoming: (() => void) | null
  onUpdate: () => void
  isOpen: boolean
  menu: ReactNode
}

/** The branch that this one is to land on. */
function TargetRow({ path, target: summary, onSeeIncoming, onUpdate, isOpen, menu }: TargetRowProps) {
  const t = useTranslation()
  const { target, behind, conflicts, conflictFiles } = summary
  const [row, button] = [useRef<HTMLDivElement>(null), useRef<HTMLButtonElement>(null)]
  useMergeTargetAnnouncements({ path, effective: target, row, focusTarget: button })
  return (
    <div ref={row}>
      <SyncRow
        icon={<GitMerge aria-hidden className={iconClass()} />}
        name={target}
        detail={
          <>
            {behind === 0 ? t('worktreeTab.sync.upToDateShort') : t('sync.behindTarget', { count: behind })}
            {conflicts && <span className={styles.danger}> · {t('sync.conflictFiles', { count: conflictFiles })}</span>}
          </>
        }
        actions={
          <>
            {behind > 0 && onSeeIncoming && (
              <IconButton
                size="xs"
                label={t('dashboard.preview.worktree.seeNewOnTarget', { target })}
                onClick={onSeeIncoming}
              >
                <Eye aria-hidden />
              </IconButton>
            )}
            {(behind > 0 || conflicts) && (
              <Button ref={button} size="xs" variant="outline" aria-expanded={isOpen} onClick={onUpdate}>
                {t(conflicts ? 'worktreeTab.sync.reviewConflicts' : 'worktreeTab.sync.update')}
              </Button>
            )}
            {menu}
          </>
        }
      />
    </div>
  )
}

interface PausedOperationNoticeProps {
  status: StatusAnswer
  onContinue: () => void
  onAbort: () => void
}

/** A rebase, merge, cherry-pick or revert that waits for the person. */
function PausedOperationNotice({ status, onContinue, onAbort }: PausedOperationNoticeProps) {
  const t = useTranslation()
  const { operation: type, conflicted } = status
  if (!type) return null
  const operation = t(operationNameKeys[type])
  const conflicts = conflicted.length
  const blocked = conflicts > 0 ? t('worktreePill.operationContinueBlocked') : undefined
  return (
    <div role="status" className={styles.paused}>
      <TriangleAlert aria-hidden className={iconClass()} />
      <p>{pausedOperationTitle(t, { type, conflicts })}</p>
      <Button size="xs" variant="ghost" onClick={onAbort}>
        {t('worktreePill.operationAbort', { operation })}
      </Button>
      <Button
        size="xs"
        aria-disabled={Boolean(blocked)}
        title={blocked}
        aria-description={blocked}
        onClick={onContinue}
      >
        {t('worktreePill.operationContinue', { operation })}
      </Button>
    </div>
  )
}
