/*
 * Draws the buttons that move a branch one step further: bringing it level with its remote,
 * opening or merging its pull request, and archiving its task. The caller decides which step is
 * next and passes it as isNext, which changes only the look of a button. The remote step runs
 * through the shared sync actions, while the other buttons send a request to a menu, a dialog or
 * the browser and keep no state of their own.
 */
import { providerNames } from '#common/providers/provider-ids.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { Button, type ButtonSize } from '#ui/components/primitives/button/button.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openConnectDialog } from '#ui/providers/connect/connect-requests.ts'
import { findPullRequestConnection, useReadGitHub } from '#ui/providers/data/connections/connection-choice.ts'
import { menuRequest } from '#ui/work/menus/menu-requests.ts'
import { openPullRequestDialog } from '#ui/providers/dialogs/open-dialogs.ts'
import { AheadBehindLabel } from '#ui/work/git/ahead-behind-label.tsx'
import type { BranchPullRequest } from './status/branch-pull-request.ts'
import type { SyncActions } from './use-sync-actions.tsx'

interface StepButtonProps {
  /** The step comes next on the branch's road. */
  isNext: boolean
  size?: ButtonSize
}

/**
 * Highlights the next step, so that a step offered out of turn stays usable but doesn't compete
 * with it.
 */
const variantOf = ({ isNext }: StepButtonProps) => (isNext ? 'primary' : 'outline')

/** The one thing that brings branch and remote together, if they aren't. */
export function RemoteStepButton({ actions, isNext, size = 'xs' }: StepButtonProps & { actions: SyncActions }) {
  const t = useTranslation()
  const { remote, tips, stateOf, run, busy, target } = actions
  const { next, ahead, behind, upstream, rebased } = remote
  // No step means no button at all. The check comes after useTranslation, because hooks must run
  // in the same order on every render.
  if (next === null) return null
  const verb = {
    push: t('git.push'),
    pull: t('git.pull'),
    publish: t('worktreeTab.sync.publish'),
    'force-push': t('worktreeTab.sync.forcePush'),
  }[next]
  // Only a rebased branch with an upstream gets this hint. Without a known target it uses the
  // wording that leaves the target out.
  const rebasedHint =
    rebased && upstream
      ? target
        ? t('worktreeTab.sync.rebasedForcePushHint', { target, upstream })
        : t('worktreeTab.sync.rebasedForcePushHintNoTarget', { upstream })
      : undefined
  // The rebase hint wins over the general tips. Otherwise a pull takes the pull tip, and push,
  // publish and force-push share the push tip.
  const tip = rebasedHint ?? (next === 'pull' ? tips.pull : tips.push)
  // While another action runs the button is only disabled. While its own action runs it shows as
  // loading instead.
  const state = stateOf(next)
  return (
    <Button
      size={size}
      variant={variantOf({ isNext })}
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

/** The way out of a task whose work has landed. */
export function ArchiveTaskButton({ task, size = 'xs' }: { task: TaskSummary; size?: ButtonSize }) {
  // Archiving is only requested here, through the shared menu request, which takes a list of tasks
  // even for one.
  const t = useTranslation()
  return (
    <Button size={size} variant="primary" onClick={() => menuRequest.set({ kind: 'archive', tasks: [task] })}>
      {t('taskDetail.header.archive')}
    </Button>
  )
}

interface PullRequestButtonProps extends StepButtonProps {
  pullRequest: BranchPullRequest
}

/** Begins a branch's pull request, merges it, or shows it where it can't be merged from here. */
export function PullRequestButton({ pullRequest, isNext, size = 'xs' }: PullRequestButtonProps) {
  const t = useTranslation()
  const readGitHub = useReadGitHub()
  const variant = variantOf({ isNext })
  if (pullRequest.kind === 'none') {
    // With a connection the dialog opens at once. Without one, the connect dialog comes first and
    // create runs as its callback. The default of usedId is worked out at that moment, not at
    // render, so it can find a connection made meanwhile. If there is still none, nothing opens.
    const { connectionId, branch } = pullRequest
    const create = (opener: HTMLElement, usedId = findPullRequestConnection(readGitHub())) =>
      usedId && openPullRequestDialog({ kind: 'create', connectionId: usedId, branch, opener })
    return (
      <Button
        size={size}
        variant={variant}
        onClick={({ currentTarget: opener }) =>
          connectionId ? create(opener, connectionId) : openConnectDialog('github', opener, () => create(opener))
        }
      >
        {t('githubPullRequests.create')}
      </Button>
    )
  }
  // Past the early return the pull request exists. With manage, isMergeable sets both the label
  // and toMerge, so button and dialog agree. Without manage, only its page at the provider can be
  // opened.
  const { entry, manage, isMergeable } = pullRequest
  return manage ? (
    <Button
      size={size}
      variant={variant}
      onClick={({ currentTarget: opener }) => openPullRequestDialog({ ...manage, toMerge: isMergeable, opener })}
    >
      {t(isMergeable ? 'sync.pullRequest.merge' : 'sync.pullRequest.manage')}
    </Button>
  ) : (
    <Button size={size} variant="outline" onClick={() => openExternalAddress(entry.pullRequest.url)}>
      {t('taskPreview.openOn', { provider: providerNames[entry.providerId] })}
    </Button>
  )
}
