import { isSameCommit } from '#common/git/revisions.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import type { OwnPullRequest } from '#ui/changes/sync/status/own-pull-requests.ts'
import { hasLanded } from '#ui/changes/sync/status/sync-layout.ts'
import { uncommittedText } from '../pills/pill-counts.ts'

export interface ActiveItem {
  id: string
  branch: string
  repoName: string
}

/** A worktree whose branch is where it was to go. */
export interface MergedItem extends ActiveItem {
  /** The pull request that has merged the branch, such as `#12`. */
  pr: { ref: string } | null
  target: string | null
  uncommittedFiles: number
  uncountedFolders: boolean
  /** The commits that came after the merge. */
  leftoverCommits: number
}

/** What is known of a worktree's branch. */
export interface MergeFacts {
  detection: BranchComparison | undefined
  pullRequests: readonly OwnPullRequest[]
  mainOnDefaultBranch: boolean
  uncommittedFiles: number
  uncountedFolders: boolean
  head: string | null
}

const holdsNothing = ({ uncommittedFiles, uncountedFolders, leftoverCommits }: MergedItem): boolean =>
  uncommittedFiles === 0 && !uncountedFolders && leftoverCommits === 0

function toMergedItem(item: ActiveItem, facts: MergeFacts): MergedItem | undefined {
  const { detection, pullRequests, uncommittedFiles, uncountedFolders, mainOnDefaultBranch, head } = facts
  if (!hasLanded({ detection, ownPullRequests: pullRequests, mainOnDefaultBranch })) return undefined
  const pullRequest = pullRequests.find(({ merged }) => merged)
  const isWhole = detection?.landed || isSameCommit(pullRequest?.headSha, head)
  // What came after the merge isn't known, or is on its way in a pull request of its own.
  if (!isWhole && (!detection || pullRequests.some(({ open }) => open))) return undefined
  return {
    ...item,
    pr: pullRequest ? { ref: `#${pullRequest.number}` } : null,
    target: detection?.target ?? null,
    uncommittedFiles,
    uncountedFolders,
    leftoverCommits: isWhole ? 0 : detection!.ahead,
  }
}

/** Worktrees whose facts are known stand first, in the order that is asked for. */
export function splitMergedItems<Worktree extends ActiveItem>(
  worktrees: readonly Worktree[],
  factsOf: (worktree: Worktree) => MergeFacts | undefined,
  order: (one: Worktree, other: Worktree) => number,
): { activeItems: ActiveItem[]; mergedItems: MergedItem[] } {
  const known = worktrees.filter((worktree) => factsOf(worktree)).toSorted(order)
  const activeItems: ActiveItem[] = []
  const mergedItems: MergedItem[] = []
  for (const worktree of [...known, ...worktrees.filter((each) => !factsOf(each))]) {
    const { id, branch, repoName } = worktree
    const facts = factsOf(worktree)
    const item = facts && toMergedItem({ id, branch, repoName }, facts)
    if (item) mergedItems.push(item)
    else activeItems.push({ id, branch, repoName })
  }
  return { activeItems, mergedItems }
}

/** What a merged worktree still holds, in one line. */
export function leftoverText(t: Translator, item: MergedItem): string {
  if (holdsNothing(item)) return t('dashboard.preview.worktree.mergedItemNothingLeft')
  const { uncommittedFiles, uncountedFolders, leftoverCommits } = item
  return [
    (uncommittedFiles > 0 || uncountedFolders) && uncommittedText(t, uncommittedFiles, uncountedFolders),
    leftoverCommits > 0 && t('dashboard.preview.worktree.tipCommitsUnpushedLine', { count: leftoverCommits }),
  ]
    .filter(Boolean)
    .join(', ')
}

export function mergedItemLabel(t: Translator, item: MergedItem): string {
  const { branch, repoName: repo, pr, target } = item
  const how = pr
    ? t('dashboard.preview.worktree.mergedItemHowPr', { pr: pr.ref })
    : target === null
      ? t('dashboard.preview.worktree.mergedItemHowBare')
      : t('dashboard.preview.worktree.mergedItemHowGit', { target })
  return t('dashboard.preview.worktree.mergedItemAria', { branch, repo, how, left: leftoverText(t, item) })
}
