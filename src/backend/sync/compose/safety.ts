/*
 * Refuses a compose that would lose or strand work, by throwing a `ComposePreconditionError` that
 * tells the person why. One group of checks asks git whether the source may be rewritten at all:
 * where HEAD is, which refs hold the commits, and whether history forks inside the range. The
 * other group compares a state seen earlier with a fresh one. The checks only read, and a check
 * that passes simply returns.
 */
import { isDeepStrictEqual } from 'node:util'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, mergeBaseOf, readRef, resolveRef } from '../engine/git-port.ts'
import { shortSha } from '../engine/sync-error.ts'
import { fullRefOf } from '../engine/undo-manifests.ts'
import { branchTip, layersOf, parentOf, type ComposeSnapshot } from './capture.ts'
import { ComposePreconditionError } from './compose-errors.ts'
import type { ComposeSource, ComposeTarget } from './plan.ts'

/**
 * Uncommitted changes replace no commits, and a branch target that preserves the original leaves
 * its commits in place. Other pairs rewrite.
 */
const replacesCommits = (source: ComposeSource, target: ComposeTarget): boolean =>
  source.type !== 'workdir' && !(target.type === 'branch' && target.preserveOriginal)

/** What is left out of replaced commits stays as uncommitted changes, so their branch has to be checked out at its tip. */
export async function checkPartialApply(git: SyncGitPort, source: ComposeSource, target: ComposeTarget): Promise<void> {
  // `replacesCommits` covers `workdir` too, but only the direct test narrows the type of `source`,
  // so that `name` and `to` can be read below.
  if (source.type === 'workdir' || !replacesCommits(source, target)) return
  const tip = source.type === 'branch' ? await branchTip(git, source.name) : await resolveRef(git, source.to)
  // Tested apart from the sha, since a detached HEAD can sit right at the tip and would pass the
  // comparison below.
  if ((await currentBranchOf(git)) === null)
    throw new ComposePreconditionError(
      'Filtering and partial apply require HEAD to be on a branch (non-detached) when rewriting existing commits. Check out the source branch before composing.',
    )
  const head = await resolveRef(git, 'HEAD')
  if (head !== tip)
    throw new ComposePreconditionError(
      `Filtering and partial apply require HEAD to be at the source's tip (${shortSha(tip)}); HEAD is at ${shortSha(head)}.`,
    )
}

/**
 * Replaced commits whose files change take nothing else along: what is built on them would undo the change. That is so when a
 * part is left out, and when uncommitted changes come in.
 */
export async function checkNothingFollows(git: SyncGitPort, target: ComposeTarget): Promise<void> {
  if (target.type !== 'rewrite-range') return
  // The branch to be rewritten naturally holds its own commits. Other branches and tags count,
  // including one that points right at `rangeTo`.
  const own = fullRefOf({ kind: 'branch', name: target.branch })
  const holders = ['for-each-ref', '--format=%(refname)', `--contains=${target.rangeTo}`, 'refs/heads/', 'refs/tags/']
  const others = splitLines(await git.exec(holders)).filter((ref) => ref !== own)
  if (others.length > 0)
    throw new ComposePreconditionError(
      `${others.map(shortRefName).join(', ')} ${others.length > 1 ? 'have' : 'has'} the commits that are replaced, so they can only be regrouped as a whole, and without uncommitted changes.`,
    )
}

interface Fork {
  sha: string
  children: string[]
}

/** Refuses to replace commits from which something else goes on: it would keep the old history. */
export async function guardRewriteRange(git: SyncGitPort, source: ComposeSource, target: ComposeTarget): Promise<void> {
  if (source.type === 'workdir' || !replacesCommits(source, target)) return
  const branch = source.type === 'branch' ? source.name : source.branch
  const toSha = source.type === 'branch' ? await branchTip(git, branch) : await resolveRef(git, source.to)
  // The commit before the range, which is not rewritten itself: for a branch the point where it
  // left its merge target, for a commit range the parent of its first commit.
  const parentOfFromSha =
    source.type === 'branch' ? await mergeBaseOf(git, source.mergeTarget, toSha) : await parentOf(git, source.from)
  // The capture refuses such a range itself.
  if (!parentOfFromSha || !(await git.mergeBaseIsAncestor(parentOfFromSha, toSha))) return

  const range = new Set(splitLines(await git.exec(['rev-list', `${parentOfFromSha}..${toSha}`, '--'])))
  // The tip is left out, because something built on it or pointing at it is no fork inside the
  // range. With commits C1, C2 and C3 after the base, the interior is C1 and C2; a single commit
  // has none, and there is nothing to check.
  const interior = new Set([...range].filter((sha) => sha !== toSha))
  if (interior.size === 0) return
  const forks = await findForks(git, parentOfFromSha, toSha, range, interior)
  const refs = await findInteriorRefs(git, branch, interior)
  if (forks.length + refs.length > 0) throw new ComposePreconditionError(describeIssues(forks, refs, range))
}

const splitLines = (output: string) => output.split('\n').filter(Boolean)

async function findForks(
  git: SyncGitPort,
  base: string,
  tip: string,
  range: ReadonlySet<string>,
  interior: ReadonlySet<string>,
): Promise<Fork[]> {
  // `--branches --tags` brings in history beyond the source, so that a child on another branch
  // shows up as well. Each line has a commit followed by its children.
  const listed = await git.exec(['rev-list', '--children', '--branches', '--tags', tip, `^${base}`, '--'])
  return splitLines(listed).flatMap((line) => {
    const [sha = '', ...children] = line.split(' ')
    // C1 continues when its one child is C2. A second child makes it a fork even if both are in
    // the range, and so does a single child outside it.
    const continues = children.length === 1 && range.has(children[0]!)
    return interior.has(sha) && !continues ? [{ sha, children }] : []
  })
}

async function findInteriorRefs(git: SyncGitPort, branch: string, interior: ReadonlySet<string>) {
  const format = '--format=%(refname) %(objectname) %(*objectname)'
  const listed = splitLines(await git.exec(['for-each-ref', format, 'refs/heads/', 'refs/tags/']))
  const refs = listed.flatMap((line) => {
    const [refname = '', sha = '', peeled] = line.split(' ')
    // An annotated tag has a sha of its own, so the commit behind it is what has to be compared
    // with the interior.
    const commit = peeled || sha
    return interior.has(commit) && refname !== fullRefOf({ kind: 'branch', name: branch })
      ? [{ refname, sha: commit }]
      : []
  })
  // HEAD is looked at by itself only when detached; otherwise it is a branch, and branches are
  // covered by the list above.
  const head = (await currentBranchOf(git)) === null ? await readRef(git, 'HEAD') : null
  return head !== null && interior.has(head) ? [...refs, { refname: 'HEAD (detached)', sha: head }] : refs
}

function describeIssues(
  forks: readonly Fork[],
  refs: readonly { refname: string; sha: string }[],
  range: ReadonlySet<string>,
): string {
  const lines = [
    'Cannot safely rewrite the source range — applying the rewrite would orphan refs or lose history outside the range.',
    '',
  ]
  if (forks.length > 0) {
    lines.push(
      'Interior fork(s) detected — every commit in the rewritten range (except the tip) must have exactly one child within the range:',
    )
    for (const { sha, children } of forks) {
      const named = children.map(shortSha).join(', ') || '(none)'
      // With exactly one child, a commit is listed only because that child lies outside the range.
      // The other wording covers none or several.
      const isOutside = children.length === 1 && !range.has(children[0]!)
      lines.push(
        isOutside
          ? `  - ${shortSha(sha)}: has a child that is outside the rewritten range (${named})`
          : `  - ${shortSha(sha)}: has ${children.length} children (${named})`,
      )
    }
    lines.push('')
  }
  if (refs.length > 0) {
    lines.push(
      'Refs pointing at interior commits — these would have deviating history and would not follow the new commits after the rewrite:',
      ...refs.map(({ refname, sha }) => `  - ${refname} → ${shortSha(sha)}`),
      '',
      'To proceed: delete the offending refs (or move them outside the range), or check out a stable ref if HEAD is detached at an interior commit, then re-run.',
    )
  }
  return lines.join('\n')
}

const layerNames = { staged: 'staged changes', unstaged: 'unstaged changes', untracked: 'untracked files' }

export interface HeadState {
  headSha: string
  /** Null when detached, and absent where the branch doesn't matter. */
  headBranch?: string | null
}

/** Refuses a HEAD that has moved, or is on another branch. */
export function checkHead(seen: HeadState, now: HeadState): void {
  if (seen.headSha !== now.headSha)
    throw new ComposePreconditionError(`HEAD changed from ${seen.headSha} to ${now.headSha}`)
  // A detached HEAD and an absent `headBranch` both read as 'no branch'. A caller that doesn't
  // care about the branch has to leave it out on both sides, or a HEAD that is on a branch gets
  // refused.
  const [before, after] = [seen, now].map(({ headBranch }) => headBranch ?? 'no branch')
  if (before !== after) throw new ComposePreconditionError(`HEAD changed from ${before} to ${after}`)
}

/** Refuses a repository that is no longer as it was when the model looked. `now` is a fresh capture of the same source. */
export function checkDrift(source: ComposeSource, seen: ComposeSnapshot, now: ComposeSnapshot): void {
  const refuse = (message: string) => new ComposePreconditionError(message)
  // The order decides which message the person sees: a moved branch is named before a moved HEAD,
  // and that before changed files.
  if (seen.branchSha !== now.branchSha) throw refuse('Branch has been modified since the AI analysis')
  if (layersOf(source)) checkHead(seen, now)
  // An equal diff and base are enough to pass. The hashes of the layers are not consulted then;
  // they only help to name what changed.
  if (seen.diffHash === now.diffHash && seen.baseSha === now.baseSha) return
  // Where neither snapshot has `sourceHashes`, both sides are `undefined` and count as equal,
  // which leads to the general message below.
  const changed = (['staged', 'unstaged', 'untracked'] as const).filter(
    (layer) => !isDeepStrictEqual(seen.sourceHashes?.[layer], now.sourceHashes?.[layer]),
  )
  if (changed.length === 0)
    throw refuse(
      source.type === 'workdir'
        ? 'Working directory changes have been modified since the AI analysis'
        : 'Working directory or branch state has drifted since the AI analysis',
    )
  // If staged and untracked differ, this reads 'staged changes and untracked files', followed by
  // 'have'.
  const names = changed.map((layer) => layerNames[layer]).join(' and ')
  throw refuse(`Working directory ${names} ${changed.length > 1 ? 'have' : 'has'} changed since the AI analysis`)
}
