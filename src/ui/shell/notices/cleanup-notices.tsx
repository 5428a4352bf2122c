/*
 * Words the toasts for cleanups that left something behind and for worktrees that could not be
 * deleted. The functions keep no state and get repositories, tasks and translator from the caller.
 * A cleanup's failures are split into failed, kept and remote; each becomes a row with its
 * explanation, and the group sizes decide the title and the variant. A failed deletion becomes one
 * message, with the locking task where it is known.
 */
import { Bot, FilePen, GitCommitHorizontal, Lock, SquareTerminal, TriangleAlert, Users } from 'lucide-react'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import type { WorktreeDeleteFailedEvent } from '#common/git/worktrees.ts'
import { repoDisplayNames, type NamedRepository } from '#common/repositories/display-names.ts'
import type { CleanupFailure } from '#common/tasks/cleanup.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import type { ToastItem, ToastOptions } from '#ui/components/toasts/toast-options.ts'

/**
 * These texts serve reasons that have no counted wording, such as locked, and counted ones that
 * arrive without a number.
 */
const keptReasons = {
  uncommitted: { key: 'dashboard.cleanup.kept.uncommitted', Icon: FilePen },
  unpushed: { key: 'dashboard.cleanup.kept.unpushed', Icon: GitCommitHorizontal },
  detached: { key: 'dashboard.cleanup.kept.detached', Icon: GitCommitHorizontal },
  unavailable: { key: 'dashboard.cleanup.kept.unavailable', Icon: TriangleAlert },
  shared: { key: 'dashboard.cleanup.kept.shared', Icon: Users },
  locked: { key: 'dashboard.cleanup.kept.locked', Icon: Lock },
  'in-use': { key: 'dashboard.cleanup.kept.inUse', Icon: Bot },
  terminal: { key: 'dashboard.cleanup.kept.terminal', Icon: SquareTerminal },
} as const

/** For the reasons that can be counted. */
const countedReasons = {
  uncommitted: 'dashboard.cleanup.keptReason.uncommitted',
  unpushed: 'dashboard.cleanup.keptReason.branchCommitCount',
  detached: 'dashboard.cleanup.keptReason.detachedCommitCount',
  shared: 'dashboard.cleanup.keptReason.otherTasks',
  'in-use': 'dashboard.cleanup.keptReason.liveSessions',
} as const

/**
 * Undefined for error means that the failure's own message is shown instead of a translated
 * reason.
 */
const remoteReasons = {
  'not-from-here': 'dashboard.cleanup.remoteReason.notFromHere',
  'open-pull-request': 'dashboard.cleanup.remoteReason.openPullRequest',
  'pull-requests-unknown': 'dashboard.cleanup.remoteReason.pullRequestsUnknown',
  unpushed: 'dashboard.cleanup.remoteReason.unpushed',
  'remote-ahead': 'dashboard.cleanup.remoteReason.remoteAhead',
  'not-landed': 'dashboard.cleanup.remoteReason.notLanded',
  moved: 'dashboard.cleanup.remoteReason.moved',
  error: undefined,
} as const

/**
 * Ignores trailing slashes of either kind, so /work/app/ gives app. A path of slashes alone comes
 * back unchanged.
 */
const lastSegment = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path
/**
 * Raises only a leading lower-case letter: fatal: no access becomes Fatal: no access.
 */
const asDetail = (text: string) => text.trim().replace(/^\p{Ll}/u, (letter) => letter.toUpperCase())

/** What stayed behind when a task was archived or deleted. */
export function describeCleanupFailures(
  { taskName, failures }: { taskName: string; failures: readonly CleanupFailure[] },
  repos: readonly NamedRepository[],
  t: Translator,
): { variant: 'error' | 'warning'; options: ToastOptions } {
  // The stage is tested first, so a remote branch counts as remote even if it also carries kept
  // reasons.
  const kindOf = ({ stage, kept }: CleanupFailure) => (stage === 'remote-branch' ? 'remote' : kept ? 'kept' : 'failed')
  // Object.groupBy leaves out groups without members, hence the empty defaults.
  const { failed = [], kept = [], remote = [] } = Object.groupBy(failures, kindOf)

  function explain(failure: CleanupFailure): Pick<ToastItem, 'detail' | 'icon' | 'tone'> {
    const { stage, error, remoteReason = 'error' } = failure
    if (stage === 'remote-branch') {
      const key = remoteReasons[remoteReason]
      return { detail: t('dashboard.cleanup.toast.remoteKept', { reason: key ? t(key) : error }) }
    }
    if (!failure.kept) {
      const detail = stage === 'branch' ? t('dashboard.cleanup.toast.branchFailed', { error }) : asDetail(error)
      return { detail, tone: 'danger' }
    }
    const { kept: known, keptCounts = {}, ignoredFiles, newFiles } = failure
    // An empty list of reasons still counts as kept, but has nothing to translate, so the error
    // text stands in.
    if (!known[0]) return { detail: asDetail(error) }
    const { Icon } = keptReasons[known[0]]
    const texts = known.map((reason) => {
      const count = keptCounts[reason]
      // A count of 0 is still a count; only a missing one leads to the plain text.
      const isCounted = count !== undefined && reason in countedReasons
      return isCounted
        ? t(countedReasons[reason as keyof typeof countedReasons], { count })
        : t(keptReasons[reason].key)
    })
    const reasons = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(texts)
    // The prefix sets kept rows apart when failed ones are in the same toast. Alone, the reasons
    // begin the sentence and get a capital.
    const detail = failed.length > 0 ? t('dashboard.cleanup.toast.keptPrefix', { reasons }) : asDetail(reasons)
    const ignored = ignoredFiles && t('taskDetail.wtDelete.ignored', { names: nameSome(t, ignoredFiles) })
    const unseen = newFiles && t('dashboard.cleanup.newFiles', { names: nameSome(t, newFiles) })
    return { detail: [detail, unseen, ignored].filter(Boolean).join('. '), icon: <Icon /> }
  }

  const names = repoDisplayNames(repos)
  // Failed rows come first. The items keep this order, which lets the lines for copying find their
  // worktree id by index.
  const rows = [...failed, ...kept, ...remote]
  const items = rows.map((failure) => ({
    primary: failure.worktreeName,
    secondary:
      names.get(repos.find(({ path }) => path === failure.repoPath)?.id ?? '') ?? lastSegment(failure.repoPath),
    ...explain(failure),
  }))
  const lines = items.map(
    ({ primary, secondary, detail }, index) => `${secondary}/${primary} [${rows[index]!.worktreeId}]: ${detail}`,
  )
  const title = titleOf(failed, kept.length, t)
  // Title, task name and one line per row; the filter drops an empty task name so that no blank
  // line is left.
  const copyPayload = [title, taskName, ...lines].filter(Boolean).join('\n')
  return {
    variant: failed.length > 0 ? 'error' : 'warning',
    options: { title, items, context: { task: taskName }, copyPayload, showCopy: true },
  }
}

function titleOf(failed: readonly CleanupFailure[], kept: number, t: Translator): string {
  // Remote branches enter the title only when nothing else is listed. With 2 failed branches and 1
  // kept worktree, the mixed title for branches gets count 2 and kept 1.
  const count = failed.length
  if (count === 0) {
    return kept === 0
      ? t('dashboard.cleanup.toast.remoteKeptTitle')
      : t('dashboard.cleanup.toast.kept', { count: kept })
  }
  // One failure at another stage makes the title speak of worktrees. An empty list would pass this
  // test too, but has already returned above.
  const areBranches = failed.every(({ stage }) => stage === 'branch')
  if (kept === 0) {
    const key = areBranches ? 'dashboard.cleanup.toast.failedBranches' : 'dashboard.cleanup.toast.failedWorktrees'
    return t(key, { count })
  }
  const key = areBranches ? 'dashboard.cleanup.toast.mixedBranches' : 'dashboard.cleanup.toast.mixedWorktrees'
  return t(key, { count, kept })
}

type NamedTask = { id: string; name: string }

/** `task` holds the worktree, and can be offered to the person. */
export function describeWorktreeDeleteFailure(
  { worktreePath: path, branch: givenBranch, error, code, lockReason }: WorktreeDeleteFailedEvent,
  tasks: readonly NamedTask[],
  t: Translator,
): { message: string; task?: NamedTask } {
  // A lock reason counts only together with this code; any other failure shows its path and error.
  const taskId = code === 'WORKTREE_LOCKED' ? taskIdOfLockReason(lockReason) : undefined
  if (taskId === undefined) return { message: t('taskDetail.wtDelete.failedMessage', { path, error }) }
  const branch = givenBranch ?? lastSegment(path)
  const name = tasks.find(({ id }) => id === taskId)?.name
  // The task may be absent from the list given. The message then says so, and without a task the
  // caller offers no button.
  if (name === undefined) return { message: t('taskDetail.wtDelete.failedLockedUnknownTask', { branch }) }
  return { message: t('taskDetail.wtDelete.failedLockedTask', { branch, name }), task: { id: taskId, name } }
}
