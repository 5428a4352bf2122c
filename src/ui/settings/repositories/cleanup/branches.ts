/*
 * Merges the inventory entries of local and remote branches into one row per name and works out
 * from a row why the branch looks finished. The same evidence feeds the badges and the choice of
 * branches to offer, so an offered branch has at least one reason. Rows are built with `landed`
 * false; whoever checks it later passes a copy with the real value to `branchEvidence`. For a
 * deletion that failed, the code on the error decides the text.
 */
import type {
  BranchEvidence,
  BranchInventoryEntry,
  BranchPullRequest,
  BranchRefusalCode,
} from '#common/git/branch-inventory.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** A branch by its name: the local one and its copies on remotes. */
export interface BranchRow {
  name: string
  local: BranchInventoryEntry | null
  remotes: readonly BranchInventoryEntry[]
  isBase: boolean
  worktreeId: string | null
  worktreePath: string | null
  merged: boolean
  /** The base has its work, though not its commits. Known once the row is shown. */
  landed: boolean
  /**
   * Taken from the local branch if there is one, else from the first remote copy; so are `behind`
   * and `committedAt`.
   */
  ahead: number | null
  behind: number | null
  committedAt: string | null
  pullRequest: BranchPullRequest | null
}

/**
 * Takes the remote off the name so that copies meet their local branch: `origin/fix/a` on `origin`
 * becomes `fix/a`. A local branch keeps its name even if it starts with `origin/`.
 */
const nameOf = ({ kind, remote, name }: BranchInventoryEntry) =>
  kind === 'remote' && remote !== null && name.startsWith(`${remote}/`) ? name.slice(remote.length + 1) : name

/**
 * Rows keep the order in which their names first appear. If there is a local branch, it alone
 * decides `merged`: with a merged copy on a remote but unmerged local commits, the row counts as
 * not merged.
 */
export function buildBranchRows(records: readonly BranchInventoryEntry[]): BranchRow[] {
  return [...Map.groupBy(records, nameOf)].map(([name, all]) => {
    const local = all.find(({ kind }) => kind === 'local') ?? null
    const remotes = all.filter(({ kind }) => kind === 'remote')
    const told = local ?? remotes[0]
    return {
      name,
      local,
      remotes,
      isBase: all.some(({ isBase }) => isBase),
      worktreeId: local?.worktreeId ?? null,
      worktreePath: local?.worktreePath ?? null,
      merged: local ? local.merged : remotes.some(({ merged }) => merged),
      landed: false,
      ahead: told?.ahead ?? null,
      behind: told?.behind ?? null,
      committedAt: told?.committedAt ?? null,
      pullRequest: all.find(({ pullRequest }) => pullRequest !== null)?.pullRequest ?? null,
    }
  })
}

/** Why a branch looks finished. */
export function branchEvidence(
  { merged, landed, local, pullRequest }: BranchRow,
  baseName: string | null,
): BranchEvidence[] {
  // Several reasons can hold at once. Merged or landed counts only when the base is known, since
  // the evidence names it.
  return [
    ...((merged || landed) && baseName !== null ? [{ kind: 'branchMerged' as const, base: baseName }] : []),
    ...(local?.upstreamGone ? [{ kind: 'upstreamGone' as const }] : []),
    ...(pullRequest?.state === 'merged' ? [{ kind: 'pullRequestMerged' as const, number: pullRequest.number }] : []),
    ...(pullRequest?.state === 'closed' ? [{ kind: 'pullRequestClosed' as const, number: pullRequest.number }] : []),
  ]
}

/**
 * Has no default case, so under strict checks the compiler reports a new kind of evidence that has
 * no text yet.
 */
export function evidenceText(t: Translator, evidence: BranchEvidence): string {
  switch (evidence.kind) {
    case 'branchMerged':
      return t('settings.worktrees.evidence.branchMerged', { base: evidence.base })
    case 'upstreamGone':
      return t('settings.worktrees.evidence.upstreamGone')
    case 'pullRequestMerged':
      return t('settings.worktrees.evidence.pullRequestMerged', { number: evidence.number })
    case 'pullRequestClosed':
      return t('settings.worktrees.evidence.pullRequestClosed', { number: evidence.number })
  }
}

/** Merged ones first. What turns out to have landed stays where it is read. */
export const branchRank = ({ merged }: BranchRow): number => (merged ? 0 : 1)

/** The clean-up offers branches that look finished and are checked out in no worktree. */
export const isStaleBranch = (row: BranchRow, baseName: string | null): boolean =>
  !row.isBase && row.worktreePath === null && branchEvidence(row, baseName).length > 0

const codeOf = (error: unknown) => textOf(recordOf(error)?.code)

/**
 * This code isn't among `refusals`, so `branchRefusalText` tests for it first and on its own.
 */
const isNotMerged = (error: unknown): boolean => codeOf(error) === 'BRANCH_NOT_MERGED'

/** Only a person may decide that the branch's commits can go. */
export const mayLoseCommits = (error: unknown): boolean => isNotMerged(error) || codeOf(error) === 'work-unknown'

/**
 * `satisfies` makes sure that each entry is a real refusal code, not that all of them are listed.
 * A code that is added must also go into the type of `isRefusal` and needs a text.
 */
const refusals: readonly string[] = [
  'base-branch',
  'base-unresolvable',
  'not-landed',
  'moved',
] satisfies BranchRefusalCode[]
const isRefusal = (code: string | undefined): code is 'base-branch' | 'base-unresolvable' | 'not-landed' | 'moved' =>
  code !== undefined && refusals.includes(code)

/** Why a branch wasn't deleted. */
export function branchRefusalText(t: Translator, error: unknown): string {
  if (isNotMerged(error)) return t('settings.branches.refusal.not-merged')
  const code = codeOf(error)
  if (isRefusal(code)) return t(`settings.branches.refusal.${code}`)
  // `checked-out` is kept out of `refusals` because its text can name a path. Any other unlisted
  // code falls back to the message of the error.
  if (code !== 'checked-out') return errorMessage(error)
  // The path lies in the `data` of the error and may be absent; the text then does without it.
  const path = textOf(recordOf(recordOf(error)?.data)?.worktreePath)
  return path
    ? t('settings.branches.refusal.checked-out', { path })
    : t('settings.branches.refusal.checked-out-unknown')
}
