/*
 * Draws the rows of the sync area: the branch's remote, its merge target, its pull request, and
 * the notices for a failed read and a stopped git operation. The three branch rows fill one common
 * row with an icon, a name, a detail and buttons. They get their facts and callbacks from the area
 * above and decide only on wording and on which buttons show. The next step comes in as a value,
 * so that the rows agree on which button is highlighted. Fetch failures are shown both as a toast
 * and in place of the up-to-date text, since counts may be old after one.
 */
import { Cloud, CloudUpload, Eye, GitMerge, GitPullRequest, TriangleAlert } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton, RefreshButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { useTargetRemote } from '#ui/work/git/hosted-repository.ts'
import { wasFetched, type RemoteFetch } from '../data/remote-fetches.ts'
import { useIsGitWriting } from '#ui/work/git/git-writes.ts'
import { operationNameKeys } from '#ui/work/git/worktree-git-state.ts'
import { pausedOperationTitle } from '#ui/work/git/paused-operation.ts'
import { useMergeTargetAnnouncements } from './pickers/merge-target-change.ts'
import type { BranchPullRequest } from './status/branch-pull-request.ts'
import type { MergeTargetSummary } from '#ui/work/git/branch-summary.ts'
import type { NextStep } from './status/next-step.ts'
import { PullRequestButton, RemoteStepButton } from './step-buttons.tsx'
import type { SyncAction, SyncActions } from './use-sync-actions.tsx'
import styles from './sync-area.module.css'

interface ReadProblemProps {
  /**
   * Stands directly before the error's message in the same paragraph, so it has to read as a
   * sentence of its own.
   */
  title: string
  error: Error
  onRetry: () => void
}

export function ReadProblem({ title, error, onRetry }: ReadProblemProps) {
  const t = useTranslation()
  return (
    <div role="alert" className={styles.problem}>
      <p>
        {title} {error.message}
      </p>
      <Button size="xs" onClick={onRetry}>
        {t('changesOverlay.retry')}
      </Button>
    </div>
  )
}

interface SyncRowProps {
  icon: ReactNode
  name: string
  /**
   * Left out together with its element when it is undefined or empty.
   */
  detail?: ReactNode
  actions: ReactNode
}

/**
 * The tooltip repeats the name, because a long branch name can be cut off in the row.
 */
export const SyncRow = ({ icon, name, detail, actions }: SyncRowProps) => (
  <div className={styles.row}>
    {icon}
    <span className={styles.text}>
      <TruncationTooltip content={name}>
        <span className={styles.name}>{name}</span>
      </TruncationTooltip>
      {detail && <span className={styles.detail}>{detail}</span>}
    </span>
    <span className={styles.actions}>{actions}</span>
  </div>
)

interface RemoteRowProps {
  remoteFetch: RemoteFetch
  actions: SyncActions
  menu: ReactNode
  /** The view of the update pushes too, and takes that back. */
  isUpdating: boolean
  next: NextStep | null
}

/** The branch's own place on a remote. */
export function RemoteRow({ remoteFetch, actions, menu, isUpdating, next: nextStep }: RemoteRowProps) {
  const t = useTranslation()
  const now = useNow()
  const { checkedAt, failures, fetching, fetch } = remoteFetch
  const { hasNoRemote, namesake, remotes, remote, tips } = actions
  const { upstream, goneUpstream, next } = remote
  // While the update view is open it offers the push itself, so a second push button here is
  // hidden. Pull and publish stay, as does the push once the update has been left. For example, an
  // open update with next at force-push hides the button, while next at pull keeps it.
  const isPushedBelow = isUpdating && !actions.hasLeftUpdate && (next === 'push' || next === 'force-push')
  const Icon = upstream ? Cloud : CloudUpload
  // Stays empty until there has been a check, and the refresh button's label then names only the
  // fetch.
  const checked = checkedAt && messageAgeText(t, new Date(checkedAt).toISOString(), now)
  function missingUpstreamText(): string {
    // Goes from the most specific reason to the most general. An upstream that has gone is named
    // first, then a remote branch of the same name that isn't linked, and only then a missing
    // remote or a branch not yet published.
    if (goneUpstream) return t('worktreeTab.sync.notOnRemote', { upstream: goneUpstream })
    if (namesake) return t('worktreeTab.sync.notLinked', { upstream: namesake })
    return t(hasNoRemote ? 'sync.noRemote' : 'worktreeTab.sync.notPublished')
  }
  async function refresh() {
    // Fetch resolves with a list of failures instead of throwing. An empty list means success and
    // stays silent, and of several failures only the first is told.
    const [failure] = await fetch(true)
    if (!failure) return
    // Retrying runs this same function, so a second failure brings a toast with a retry again.
    const retry = { run: refresh, effect: 'in-place' } as const
    toast.error({ title: t('sync.failed.fetch'), message: failure.reason, retry })
  }
  return (
    <SyncRow
      icon={<Icon aria-hidden className={iconClass()} />}
      name={upstream ?? missingUpstreamText()}
      detail={remoteDetail(t, actions, wasFetched(upstream ?? '', failures, remotes))}
      actions={
        <>
          {/* Before the others, which stay where they are when it comes and goes. */}
          {!isPushedBelow && <RemoteStepButton actions={actions} isNext={nextStep === 'remote'} />}
          {remotes.length > 0 && (
            <RefreshButton
              label={[tips.fetch ?? t('git.fetch'), checked && t('worktreeTab.sync.checked', { time: checked })]
                .filter(Boolean)
                .join(' · ')}
              fetching={fetching || actions.stateOf('fetch') === 'loading'}
              disabled={fetching}
              onClick={() => void refresh()}
            />
          )}
          {menu}
        </>
      }
    />
  )
}

/** After a failed fetch nobody knows whether there is something new. */
const levelText = (t: Translator, isFetched: boolean): string =>
  t(isFetched ? 'worktreeTab.sync.upToDateShort' : 'sync.failed.fetch')

/**
 * The satisfies clause makes a new sync action without a text here a type error. The order of the
 * keys matters too: should two actions load at once, the upper one is shown.
 */
const workingTexts = {
  fetch: 'worktreeTab.sync.fetching',
  pull: 'worktreeTab.sync.pulling',
  push: 'worktreeTab.sync.pushing',
  publish: 'worktreeTab.sync.pushing',
  'force-push': 'worktreeTab.sync.pushing',
} as const satisfies Record<SyncAction, PlainMessageKey>

/** What goes on between the branch and its remote, or else what parts them. */
function remoteDetail(t: Translator, { remote, stateOf }: SyncActions, isFetched: boolean): string | undefined {
  const { upstream, ahead, behind } = remote
  // What is running comes before the counts, which may change as soon as it ends. The cast is
  // needed because Object.keys gives plain strings.
  const running = (Object.keys(workingTexts) as SyncAction[]).find((action) => stateOf(action) === 'loading')
  if (running) return t(workingTexts[running])
  // The name of the row already says that the upstream is missing, so a detail would add nothing.
  if (upstream === null) return undefined
  // Each side counts only above 0. With 2 ahead and 1 behind both texts appear, joined by a dot.
  // With 0 and 0 the list is empty and the text for a level branch takes over, which depends on
  // whether the fetch succeeded.
  const parted = [
    ahead > 0 && t('worktreeTab.sync.ahead', { count: ahead }),
    behind > 0 && t('worktreeTab.sync.behind', { count: behind }),
  ].filter(Boolean)
  return parted.length > 0 ? parted.join(' · ') : levelText(t, isFetched)
}

interface TargetRowProps {
  path: string
  target: MergeTargetSummary
  isFetched: boolean
  /** The repository has no remote, so no host merges the branch. */
  isLocal: boolean
  onSeeIncoming: (() => void) | null
  /** Null while git has something else to finish first. */
  onUpdate: (() => void) | null
  /**
   * The update view is open below. The button then reports itself as expanded and loses its
   * highlight, as a click on it closes the view.
   */
  isOpen: boolean
  menu: ReactNode
  next: NextStep | null
}

/** The branch that this one is to land on. */
export function TargetRow(props: TargetRowProps) {
  const { path, target: summary, isFetched, isLocal, onSeeIncoming, onUpdate, isOpen, menu, next } = props
  const t = useTranslation()
  const { target, ahead, behind, conflicts, conflictFiles } = summary
  // Used only where behind is 0. A repository without a remote has no host to merge the branch, so
  // commits ahead bring the hint to merge with git. Otherwise the text depends on whether the
  // target could be fetched.
  const level = isLocal && ahead > 0 ? t('sync.mergeWithGit') : levelText(t, isFetched)
  // The empty object stands in while no hosted repository is known. Both fields are then undefined
  // and the button for comparing at the provider stays out.
  const { compareUrl, providerId } = useTargetRemote(path) ?? {}
  // Both go to the announcements of a changed target. The button's ref is null while there is
  // nothing to update, since the button is drawn only with commits to bring in or conflicts, and
  // only if onUpdate is given.
  const [row, button] = [useRef<HTMLDivElement>(null), useRef<HTMLButtonElement>(null)]
  useMergeTargetAnnouncements({ path, effective: target, row, focusTarget: button })
  return (
    <div ref={row}>
      <SyncRow
        icon={<GitMerge aria-hidden className={iconClass()} />}
        name={target}
        detail={
          <>
            {behind === 0 ? level : t('sync.behindTarget', { count: behind })}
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
            {behind > 0 && compareUrl && providerId && (
              <IconButton
                size="xs"
                label={t('dashboard.preview.worktree.compareOnProvider', { provider: providerNames[providerId] })}
                onClick={() => openExternalAddress(compareUrl)}
              >
                <ProviderMark providerId={providerId} />
              </IconButton>
            )}
            {onUpdate && (behind > 0 || conflicts) && (
              <Button
                ref={button}
                size="xs"
                variant={next === 'update' && !isOpen ? 'primary' : 'outline'}
                aria-expanded={isOpen}
                onClick={onUpdate}
              >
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

interface PullRequestRowProps {
  pullRequest: BranchPullRequest
  next: NextStep | null
}

/** Where the branch is proposed to its target. */
export function PullRequestRow({ pullRequest, next }: PullRequestRowProps) {
  const t = useTranslation()
  // A branch without a pull request yields an empty object, so title is undefined and the row says
  // that there is none. The test is against undefined, so an empty title still shows its number.
  // Number 12 with the title Fix login reads "#12 Fix login".
  const { title, number } = pullRequest.kind === 'open' ? pullRequest.entry.pullRequest : {}
  return (
    <SyncRow
      icon={<GitPullRequest aria-hidden className={iconClass()} />}
      name={title === undefined ? t('sync.pullRequest.none') : `#${number} ${title}`}
      actions={<PullRequestButton pullRequest={pullRequest} isNext={next === 'propose' || next === 'merge'} />}
    />
  )
}

interface PausedOperationNoticeProps {
  path: string
  status: StatusAnswer
  /** Shows the file where the person can. Null where no file can be shown. */
  onResolve: ((path: string) => void) | null
  /**
   * Offered only if no file is in conflict or if conflicts can't be shown. Where they can, the
   * button for the first conflicting file takes its place.
   */
  onContinue: () => void
  onAbort: () => void
}

/** A rebase, merge, cherry-pick or revert that waits for the person. Git's files are the same while it goes on. */
export function PausedOperationNotice({ path, status, onResolve, onContinue, onAbort }: PausedOperationNoticeProps) {
  const t = useTranslation()
  // Separates an operation that is still at work from one that waits, which the status alone can't
  // do. It is read before the early return below, as hooks must run on every render.
  const isGoingOn = useIsGitWriting(path)
  const { operation: type, conflicted } = status
  // Checked here as well as by the caller, and it narrows the type for the lookup of the
  // operation's name.
  if (!type) return null
  const operation = t(operationNameKeys[type])
  // While git writes there are no buttons, so nobody can continue or abort an operation that is
  // still moving.
  if (isGoingOn) {
    return (
      <div role="status" className={styles.paused}>
        <Spinner />
        <p>{t('worktreePill.operationGoingOn', { operation })}</p>
      </div>
    )
  }
  const conflicts = conflicted.length
  // Undefined if nothing is in conflict. Its path is the one that onResolve opens, and its
  // presence alone decides whether continuing is blocked.
  const [first] = conflicted
  // Shown to the eye beside the title and also given to the continue button as its description, so
  // that its disabled state comes with a reason.
  const blocked = first ? t('sync.update.git.pausedHint') : undefined
  return (
    <div role="status" className={styles.paused}>
      <TriangleAlert aria-hidden className={iconClass()} />
      <p>
        {pausedOperationTitle(t, { type, conflicts })}
        {blocked && <span className={styles.detail}>{blocked}</span>}
      </p>
      <span className={styles.actions}>
        <Button size="xs" variant="ghost" onClick={onAbort}>
          {t('worktreePill.operationAbort', { operation })}
        </Button>
        {first && onResolve ? (
          <Button size="xs" variant="primary" onClick={() => onResolve(first.path)}>
            {t('worktreeTab.sync.reviewConflicts')}
          </Button>
        ) : (
          <Button
            size="xs"
            variant={blocked ? 'secondary' : 'primary'}
            aria-disabled={Boolean(blocked)}
            aria-description={blocked}
            onClick={onContinue}
          >
            {t('worktreePill.operationContinue', { operation })}
          </Button>
        )}
      </span>
    </div>
  )
}
