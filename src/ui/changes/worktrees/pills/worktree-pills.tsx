/*
 * Draws the small pills that sum up a worktree's git state, each with a card that explains it.
 * WorktreePills waits for the status and the comparison with the target, showing placeholders
 * meanwhile. LoadedPills then derives the counts through countPills, looks for a remote namesake
 * where commits have no upstream, and decides which pills apply. A row gets the full set, while
 * the header keeps to uncommitted changes and commits. OperationPill and CommitPills hold the
 * parts that need a query or figures of their own.
 */
import { useQuery } from '@tanstack/react-query'
import { CircleCheck, CloudUpload, FilePen, GitCommitHorizontal, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useGitPublishTarget } from '#ui/work/git/git-reads.ts'
import { useSyncDetect, type BranchComparison } from '#ui/work/git/sync-reads.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { useOwnPullRequests } from '#ui/changes/sync/status/own-pull-requests.ts'
import { publishedUpstreamOf } from '#ui/work/git/branch-summary.ts'
import { namesakeOf } from '#ui/changes/sync/status/sync-tips.ts'
import { pausedOperationTitle } from '#ui/work/git/paused-operation.ts'
import { countPills, uncommittedText, type PillCounts } from './pill-counts.ts'
import { ChipTip } from './tip-card.tsx'
import {
  ChangesTip,
  CommitsTip,
  DetachedTip,
  MergeTargetFailedTip,
  NoChangesTip,
  PausedOperationTip,
  UnpushedTip,
} from './tips.tsx'
import styles from './pills.module.css'

interface PillProps {
  icon: IconComponent
  /**
   * Completes the class name, as in pill-warning, so a new tone needs a matching class in the CSS
   * module.
   */
  tone?: 'neutral' | 'warning' | 'danger' | 'success'
  /** What a press or the pointer shows. */
  card: ReactNode
  /** In place of the text, where that is said by the icon. */
  label?: string
  children: ReactNode
}

/** Says one thing of a worktree, and more in its card. */
const Pill = ({ icon: Icon, tone = 'neutral', card, label, children }: PillProps) => (
  <ChipTip card={card}>
    <button
      type="button"
      data-roving-item
      aria-label={label}
      className={mergeClassNames(styles.pill, styles[`pill-${tone}`])}
    >
      <Icon aria-hidden className={iconClass('sm')} />
      {children}
    </button>
  </ChipTip>
)

/** Above a worktree's changes a number has its noun, where there is room. */
const PillCount = ({ place, count, text }: { place: WorktreePillsProps['place']; count: string; text: string }) =>
  place === 'row' ? (
    count
  ) : (
    <>
      <span className={styles.long}>{text}</span>
      <span className={styles.short}>{count}</span>
    </>
  )

interface WorktreePillsProps {
  /**
   * Passed on with the worktree to find the pull requests that count as its own.
   */
  taskId: string | null
  worktree: { worktreeId: string; repoId: string; path: string }
  /** In a row there is room for numbers only. Above a worktree's changes, those tell the rest. */
  place: 'row' | 'header'
}

/** How a worktree stands, at a glance. */
export function WorktreePills(props: WorktreePillsProps) {
  const { path } = props.worktree
  // Both reads start side by side, and the pills wait for the two together so that they do not
  // appear one after the other.
  const status = useWorktreeStatus(path)
  const { data: detection, isError, isPending } = useSyncDetect(path)
  // A comparison that failed is no longer pending, so it goes on to LoadedPills and is told there
  // by a pill. A missing status has no such way out: the placeholders stay for as long as there is
  // none.
  if (!status || isPending) {
    return (
      <span aria-hidden className={styles.pills}>
        <span className={styles.placeholder} />
        <span className={styles.placeholder} />
      </span>
    )
  }
  return <LoadedPills {...props} status={status} detection={detection} detectFailed={isError} />
}

interface LoadedPillsProps extends WorktreePillsProps {
  status: StatusAnswer
  /**
   * Undefined when the comparison failed. Readers of it must fall back, as the detached card does
   * with 0 for behind.
   */
  detection: BranchComparison | undefined
  detectFailed: boolean
}

function LoadedPills({ taskId, worktree, place, status, detection, detectFailed }: LoadedPillsProps) {
  const t = useTranslation()
  const pullRequests = useOwnPullRequests(worktree, taskId)
  const counts = countPills({ status, detection, pullRequests })
  const { uncommitted, uncountedFolders, commits, unpushed, target } = counts
  // On a detached head no branch is named, whatever the status holds, and the tips use their
  // general phrase.
  const branch = status.detached ? null : status.branch
  const upstream = publishedUpstreamOf(status, target)
  // Commits wait to be pushed but no published upstream is known. Only then is the publish target
  // asked for, which spares the other worktrees that query.
  const isUnlinked = unpushed > 0 && upstream === null
  const { data: publishTarget } = useGitPublishTarget(worktree.path, { enabled: isUnlinked })
  // A namesake changes the count that CommitPills gets: unpushed becomes the number ahead of that
  // remote branch. With 5 unpushed commits and a namesake that lacks 2 of them, the pill says 2.
  // If it lacks none, the pill goes, but the commits card still tells that the branch isn't
  // linked. The check on isUnlinked also keeps out an answer left in the cache from before.
  const namesake = isUnlinked ? namesakeOf(publishTarget) : null
  // Folders whose files were not counted are changes too, even at a count of zero. The short form
  // marks them with a plus, so 3 files and such a folder give 3+.
  const hasChanges = uncommitted > 0 || uncountedFolders
  // Operation, detached, review, failure and no-changes pills are kept to rows. A running
  // operation takes precedence over the detached pill, since a rebase detaches the head by itself.
  const isRow = place === 'row'
  const changesText = uncommittedText(t, uncommitted, uncountedFolders)
  // Uses the unpushed count from before a namesake replaces it, so a branch that isn't linked does
  // not pass as having no changes. A failed comparison also rules out that pill below, because its
  // zero counts would prove nothing.
  const isQuiet = !hasChanges && commits === 0 && unpushed === 0 && !status.detached && !status.operation
  return (
    <span className={styles.pills}>
      {isRow && status.operation && <OperationPill path={worktree.path} status={status} />}
      {isRow && status.detached && !status.operation && status.head && (
        <Pill
          icon={TriangleAlert}
          tone="warning"
          card={<DetachedTip sha={status.head} behind={detection?.behind ?? 0} target={target} />}
        >
          {t('taskDetail.worktree.detached')}
        </Pill>
      )}
      {hasChanges && (
        <Pill
          icon={FilePen}
          tone="warning"
          label={changesText}
          card={<ChangesTip status={status} count={uncommitted} uncounted={uncountedFolders} branch={branch} />}
        >
          <PillCount place={place} count={`${uncommitted}${uncountedFolders ? '+' : ''}`} text={changesText} />
        </Pill>
      )}
      <CommitPills
        place={place}
        counts={namesake ? { ...counts, unpushed: publishTarget?.ahead ?? 0 } : counts}
        detection={detection}
        branch={branch}
        upstream={upstream}
        namesake={namesake}
      />
      {isRow && counts.changesRequested && (
        <span className={mergeClassNames(styles.pill, styles['pill-warning'])}>
          {t('dashboard.preview.review.changesRequested')}
        </span>
      )}
      {isRow && detectFailed && (
        <Pill icon={TriangleAlert} card={<MergeTargetFailedTip branch={branch} target={target} />}>
          {t('dashboard.preview.worktree.tipMergeTargetFailedTitle')}
        </Pill>
      )}
      {isRow && isQuiet && !detectFailed && (
        <Pill icon={CircleCheck} tone="success" card={<NoChangesTip branch={branch} target={target} />}>
          {t('dashboard.preview.worktree.noChanges')}
        </Pill>
      )}
    </span>
  )
}

interface CommitPillsProps extends Pick<WorktreePillsProps, 'place'> {
  counts: PillCounts
  detection: BranchComparison | undefined
  branch: string | null
  upstream: string | null
  /**
   * Set only while upstream is null, so at most one of the two has a value.
   */
  namesake: string | null
}

function CommitPills({ place, counts, detection, branch, upstream, namesake }: CommitPillsProps) {
  const t = useTranslation()
  // The commits pill needs a target, as its card names one, but the unpushed pill does not. In the
  // header the unpushed pill is left out, and the note in the commits card tells of those commits
  // instead.
  const { commits, unpushed, target } = counts
  const commitsText = t('dashboard.preview.worktree.commitsChip', { count: commits })
  // Without a comparison or a diff the figures are zero, and the card then drops its line on
  // changed files.
  const { files = 0, additions = 0, deletions = 0 } = detection?.diff ?? {}
  return (
    <>
      {commits > 0 && target !== null && (
        <Pill
          icon={GitCommitHorizontal}
          label={commitsText}
          card={
            <CommitsTip
              {...{ branch, target, files, additions, deletions, unpushed, upstream, namesake }}
              count={commits}
            />
          }
        >
          <PillCount place={place} count={String(commits)} text={commitsText} />
        </Pill>
      )}
      {place === 'row' && unpushed > 0 && (
        <Pill
          icon={CloudUpload}
          label={t('dashboard.preview.worktree.switcherNotPushed', { count: unpushed })}
          card={<UnpushedTip branch={branch} upstream={upstream ?? namesake} count={unpushed} />}
        >
          {unpushed}
        </Pill>
      )}
    </>
  )
}

function OperationPill({ path, status }: { path: string; status: StatusAnswer }) {
  // Rendered only when the status has an operation, which is what the non-null assertion below
  // relies on. Being a component of its own, it runs its query only for such worktrees.
  const t = useTranslation()
  const { git } = useBackendClient()
  // Undefined until the answer comes. The pill shows at once without it; only the steps and,
  // during a rebase, the branch name are filled in later.
  const { data: details } = useQuery({
    queryKey: queryKeys.gitOperation(path),
    queryFn: () => git.getOperationStatus(path),
  })
  // Conflicts are counted from the status, not from the query, so the tone is right from the first
  // render.
  const operation = { type: status.operation!, conflicts: status.conflicted.length }
  // During a rebase the head is detached; git remembers the branch.
  const branch = status.detached ? (operation.type === 'rebase' ? (details?.incoming ?? null) : null) : status.branch
  return (
    <Pill
      icon={TriangleAlert}
      tone={operation.conflicts > 0 ? 'danger' : 'warning'}
      card={<PausedOperationTip operation={operation} branch={branch} steps={details?.steps} />}
    >
      {pausedOperationTitle(t, operation)}
    </Pill>
  )
}
