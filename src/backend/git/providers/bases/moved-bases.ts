/*
 * Decides whether an earlier count of commits ahead of a base survives the move of a single ref.
 * There are two cases: the base itself moved, or the local default branch that tracks it did. Each
 * is a chain of conditions, and the first one that fails gives undefined, so the count has to be
 * measured again. Where all hold, the old answer is returned, with the base's new tip in the first
 * case.
 */
import type { AheadOfBaseResult, MeasuredBase } from '#common/git/bases.ts'
import { parseConfigListing, splitBranchKey } from '#backend/git/config/config-output.ts'
import { headsPrefix, localBranchName, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { findRef, getRef, getRefTip, tipOf } from '../refs/ref-list.ts'
import { readMergeBase, stopsSettling } from './fork-points.ts'
import { getShallowStamp } from '../refs/commit-answers.ts'
import { readLines, type BaseQuestion } from './question.ts'
import { getAheadOfMovedBase, getMovedForward, getTrackingReflogReach } from './reflog-reach.ts'
import { readReflogValues } from './reflogs.ts'

type Measured = AheadOfBaseResult & { base: MeasuredBase; measuredFrom: string }

/**
 * A fetch or a pull moves the base of every worktree at once, and mostly changes nothing for any of them. This proves
 * that with reads which all worktrees share. Nothing: it could not be proved.
 */
export async function keepAheadOfBase(
  question: BaseQuestion,
  branch: string,
  previous: AheadOfBaseResult,
  moved: ReadonlySet<string>,
) {
  const { refs } = question
  const { base, measuredFrom } = previous
  const record = base && findRef(refs, base.ref)
  // Both proofs reason about one moved ref, so two moves at once are refused, as is an earlier
  // answer without a base commit or a starting point.
  if (!record || !base.sha || !measuredFrom || previous.unpinned || moved.size !== 1) return undefined
  // The branch must still stand where it was measured. A shallow stamp ends the attempt, because
  // the proofs rely on walking history.
  if (getRefTip(refs, headsPrefix + branch) !== measuredFrom || (await getShallowStamp(question))) return undefined
  const answer: Measured = { ...previous, base, measuredFrom }
  const tip = tipOf(record)

  // With the branch 3 ahead, a base that gains five unrelated commits still leaves 3, and the
  // answer is kept. If one of the 3 was among the new commits, 2 are left and nothing is proved. A
  // base that was rewritten fails before the count.
  if (moved.has(record.name)) {
    const isForward = (await getMovedForward(question, record.name, base.sha, tip))?.offHistory.length === 0
    const holds = isForward && (await getAheadOfMovedBase(question, tip, measuredFrom)) === base.ahead
    return holds ? { ...answer, base: { ...base, sha: tip } } : undefined
  }
  const movedRef = await getMovedTrackingBranch(question, branch, answer, record.name)
  if (!movedRef || !moved.has(movedRef) || tip !== base.sha) return undefined
  return getAheadOfBaseAfterTrackingBranchMove(question, answer, record.name, movedRef)
}

/** The local default branch, where it does nothing but track the base. */
async function getMovedTrackingBranch(question: BaseQuestion, branch: string, previous: Measured, trackingRef: string) {
  const { provider, repoPath, refs, signal } = question
  const { defaultBranch, dependsOn } = previous
  const ref = `${headsPrefix}${defaultBranch}`
  if (!defaultBranch || defaultBranch === branch || !trackingRef.startsWith(remotesPrefix)) return undefined
  // The default branch matters only if the earlier answer consulted it and it tracks this very
  // base. Its log must also be able to settle where it stood.
  if (!dependsOn.includes(ref) || getRef(refs, ref)?.upstream !== trackingRef || stopsSettling(refs, ref))
    return undefined
  // A branch on the remote `upstream` could be a further candidate for the base, which a
  // comparison of two refs would not cover.
  const isOfFork = (name: string) => name.startsWith(`${remotesPrefix}upstream/`) && !name.endsWith('/HEAD')
  if (dependsOn.some(isOfFork) || refs.some(({ name }) => isOfFork(name))) return undefined

  const config = parseConfigListing((await provider.branches.getAheadOfBaseConfigListing(repoPath, signal)) ?? '')
  // A key that is set more than once is ambiguous and counts as missing.
  const only = (key: string) => (config.get(key)?.length === 1 ? config.get(key)![0] : undefined)
  const [remote, merge] = [
    only(`branch.${defaultBranch}.remote`),
    localBranchName(only(`branch.${defaultBranch}.merge`)),
  ]
  // Remote `origin` with merge `refs/heads/main` has to spell out `refs/remotes/origin/main`.
  if (!remote || !merge || `${remotesPrefix}${remote}/${merge}` !== trackingRef) return undefined
  // The remote `.` is the repository itself, so such a branch has the default branch as its
  // upstream. The default branch then does more than track the base. The measured branch is left
  // out of this test.
  const isTrackedLocally = config.entries().some(([key, values]) => {
    const { branch: other, field } = splitBranchKey(key) ?? {}
    if (field !== 'merge' || other === branch || !config.get(`branch.${other}.remote`)?.includes('.')) return false
    return values.includes(ref) || values.includes(defaultBranch)
  })
  return isTrackedLocally ? undefined : ref
}

async function getAheadOfBaseAfterTrackingBranchMove(
  question: BaseQuestion,
  previous: Measured,
  trackingRef: string,
  movedRef: string,
) {
  // The moved ref was chosen by the recorded default branch, so the proof is void if another one
  // is the default now. This goes before the reflog reads.
  const defaultBranch = await question.provider.branches.getLocalDefaultBranchName(
    question.repoPath,
    undefined,
    question.signal,
  )
  const holds =
    defaultBranch === previous.defaultBranch &&
    (await isTrackingBranchBehindBase(question, previous, trackingRef, movedRef))
  return holds ? previous : undefined
}

/** Whether the moved local branch gives no nearer fork point than the base does. */
async function isTrackingBranchBehindBase(
  question: BaseQuestion,
  previous: Measured,
  trackingRef: string,
  movedRef: string,
): Promise<boolean> {
  const { measuredFrom: head, base } = previous
  const { forkPoint } = base
  const movedTip = getRefTip(question.refs, movedRef)
  if (!forkPoint || !movedTip) return false
  const trackingLog = await readReflogValues(question, trackingRef)
  // The log has to begin with the commit that the base was measured at, or it does not describe
  // this base.
  if (!trackingLog || trackingLog.values[0] !== base.sha) return false
  const reach = await getTrackingReflogReach(question, movedRef, movedTip, head)
  if (!reach) return false
  // At the base's commit or at the fork point itself, the local branch can't offer a later place
  // to fork from.
  if (!reach.offHead && (movedTip === base.sha || movedTip === forkPoint)) return true

  const count = await getAheadOfMovedBase(question, forkPoint, head)
  if (count === undefined) return false
  if (reach.offHead) {
    // One more than the expected count is enough to show a mismatch: for 3, at most 4 are listed.
    // The fork point must not be among them, as that would mean that the moved branch does not
    // hold it.
    const own = await readLines(question, [
      'rev-list',
      `--max-count=${count + 1}`,
      head,
      '--not',
      movedTip,
      ...reach.offHistory,
      '--',
    ])
    return own?.length === count && !own.includes(forkPoint)
  }
  // First the fork point must lie in the moved branch's history. Then the moved tip excludes at
  // least what the fork point excludes, so equal counts mean that the same commits are left and
  // the fork point is no nearer.
  if (!reach.logged.has(forkPoint) && (await readMergeBase(question, forkPoint, movedTip)) !== forkPoint) return false
  return (await getAheadOfMovedBase(question, movedTip, head)) === count
}
