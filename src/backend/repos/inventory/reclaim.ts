/*
 * Takes a chosen set of worktrees off the disk and answers which went and which were kept, with a
 * reason for each one kept. Targets are inspected first, then judged against what the caller
 * agreed to lose, then deleted through git, and their branches go after that if asked for.
 * Worktrees that do not depend on one another are removed side by side. Those that contain others,
 * or whose commits may rest on another one's branch, go one after another, each with a fresh
 * inspection.
 */
import { posix } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import {
  agreementTo,
  allThatIsThere,
  listLossesBeyond,
  losesSomething,
  nothingAgreed,
  type AgreedLoss,
} from '#common/git/agreed-loss.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import {
  innerFirst,
  type ReclaimAnswer,
  type ReclaimedWorktree,
  type ReclaimOptions,
  type ReclaimSkip,
  type ReclaimTarget,
} from '#common/git/worktree-inventory.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isAtOrBelow, normalizePath } from '#backend/git/paths.ts'
import { requireRepo } from '../catalog/registry.ts'
import type { BranchInventoryService } from './branch-inventory.ts'
import type { InventoryParts } from './parts.ts'

const removedAtOnce = 8

/**
 * The time is a performance.now() reading from before git was asked, so it is no later than the
 * state that the guard describes.
 */
type GuardOrFailure = { guard: WorktreeDeletionGuard; inspectedAt: number } | { failure: string }

/** What somebody has agreed to lose with the worktree. */
const agreementOn = ({ worktreeId, headSha }: WorktreeDeletionGuard, { force, agreed }: ReclaimOptions): AgreedLoss =>
  force ? (agreed ? (agreed[worktreeId] ?? nothingAgreed) : allThatIsThere(headSha)) : nothingAgreed

/** Removes many worktrees from the disk, each behind its deletion guard. Their tasks can have them made again. */
export function createWorktreeReclaim(
  {
    db,
    git,
    pullRequests,
    listLiveSessionPaths,
    listPrograms,
  }: Pick<InventoryParts, 'db' | 'git' | 'pullRequests' | 'listLiveSessionPaths' | 'listPrograms'>,
  branches: Pick<BranchInventoryService, 'deleteLocalBranch'>,
) {
  async function inspectWorktreeDeletion(
    ...args: Parameters<typeof git.worktreeInspectDeletion>
  ): Promise<WorktreeDeletionGuard> {
    // The lookup takes and returns a list in the same order, so the single guard is wrapped for it
    // and taken out again.
    const [guard] = await pullRequests.withBranchPullRequests([await git.worktreeInspectDeletion(...args)])
    return guard!
  }

  // Undefined means that the worktree may go. The checks for the main worktree and for locks come
  // first and do not look at the options, so force cannot get past them.
  async function findReasonToKeep(
    guard: WorktreeDeletionGuard,
    { worktreePath }: ReclaimTarget,
    options: ReclaimOptions,
  ): Promise<ReclaimSkip | undefined> {
    const { lock } = guard
    if (guard.isMainWorktree) return { worktreePath, kind: 'main-worktree' }
    // A stale task's lock does not hold the worktree back; remove asks git to unlock it on the
    // way.
    if (lock && lock.kind !== 'staleTask') {
      // The lock itself names the task by its id alone.
      const reason = lock.task?.taskName ?? lock.reason
      return { worktreePath, kind: 'locked', reason, orvaneTask: lock.kind !== 'foreign' }
    }
    const { worktreeId } = guard
    const deleteBranch = options.deleteBranches === true
    // The same branch flag goes into agreementTo below, so that the agreement offered in the
    // answer covers the same deletion as the losses listed here.
    const losses = listLossesBeyond(guard, { deleteBranch }, agreementOn(guard, options))
    const liveSessions = listLiveSessionPaths().filter((path) => isAtOrBelow(path, guard.worktreePath)).length
    // With force the programs are not even asked for, so a forced answer shows an empty list
    // whatever is running.
    const programs = options.force ? [] : await listPrograms(worktreeId)
    // One live session and no losses keeps the worktree without force and lets it go with force. A
    // loss beyond the agreement keeps it in both cases.
    if (losses.length === 0 && (options.force || liveSessions + programs.length === 0)) return undefined
    const loss = losses.length > 0 ? losses : null
    return {
      worktreePath,
      kind: 'at-risk',
      worktreeId,
      loss,
      liveSessions,
      programs,
      agreed: agreementTo(guard, { deleteBranch }),
    }
  }

  /** The repositories are read once for all of their worktrees. */
  async function inspectAll(targets: readonly ReclaimTarget[]): Promise<Map<ReclaimTarget, GuardOrFailure>> {
    // Keyed by the target object and not by its path, so a lookup has to use the very object that
    // was passed in.
    const found = new Map<ReclaimTarget, GuardOrFailure>()
    const fail = (target: ReclaimTarget, err: unknown) => found.set(target, { failure: errorMessage(err) })
    for (const [repoId, own] of Map.groupBy(targets, (target) => target.repoId)) {
      // An error for the repository as a whole, such as one that requireRepo throws, is recorded
      // for each of its targets, and the other repositories still get their turn.
      try {
        const places = own.map(({ worktreePath }) => ({ path: worktreePath }))
        const inspectedAt = performance.now()
        const outcomes = await git.worktreeInspectDeletions(requireRepo(db, repoId).path, repoId, places)
        // Outcomes belong to targets by position, so places must keep the order of own.
        outcomes.forEach((outcome, at) => {
          if (outcome.status === 'fulfilled') found.set(own[at]!, { guard: outcome.value, inspectedAt })
          else fail(own[at]!, outcome.reason)
        })
      } catch (err) {
        for (const target of own) fail(target, err)
      }
    }
    // Only targets with a guard go on to the pull request lookup, in one batch over all
    // repositories. Failures stay in the map as they are.
    const known = [...found].flatMap(([target, each]) => ('guard' in each ? [{ target, ...each }] : []))
    const guards = await pullRequests.withBranchPullRequests(known.map(({ guard }) => guard))
    known.forEach(({ target, inspectedAt }, at) => found.set(target, { guard: guards[at]!, inspectedAt }))
    return found
  }

  async function remove(
    target: ReclaimTarget,
    inspected: GuardOrFailure,
    options: ReclaimOptions,
  ): Promise<ReclaimedWorktree | ReclaimSkip> {
    const { repoId, worktreePath } = target
    if ('failure' in inspected) return { worktreePath, kind: 'failed', error: inspected.failure }
    const { guard, inspectedAt } = inspected
    const skip = await findReasonToKeep(guard, target, options)
    if (skip) return skip
    try {
      const agreed = agreementOn(guard, options)
      // Without anything to give up this is false, and spreading false adds nothing, so git gets
      // neither force nor an agreement.
      const confirmed = losesSomething(agreed) && { force: true, agreed }
      // Any lock still present here is a stale task's, because findReasonToKeep has returned a
      // skip for the others.
      const deletion = { ...confirmed, unlock: guard.lock !== null, reclaim: true, inspectedAt }
      await git.worktreeDelete(requireRepo(db, repoId).path, repoId, worktreePath, deletion)
      return { repoId, worktreePath, worktreeId: guard.worktreeId, branchDeleted: false }
    } catch (err) {
      return { worktreePath, kind: 'failed', error: errorMessage(err) }
    }
  }

  // Called once the worktree is gone. A rejected deletion is noted as branchError on the removal
  // and does not turn it into a skip.
  function deleteBranch(
    removed: ReclaimedWorktree,
    guard: WorktreeDeletionGuard,
    options: ReclaimOptions,
  ): Promise<ReclaimedWorktree> | ReclaimedWorktree {
    const { branch, headSha, mergedPullRequest } = guard
    if (!branch || !headSha) return removed
    // With the head at commit a1, an agreement whose head is a1 gives false, and one with another
    // head gives true unless a pull request was merged.
    const unlessLost = agreementOn(guard, options).head !== headSha && !mergedPullRequest
    return branches.deleteLocalBranch(removed.repoId, branch, { force: true, expected: headSha, unlessLost }).then(
      () => ({ ...removed, branchDeleted: true }),
      (err: unknown) => ({ ...removed, branchError: errorMessage(err) }),
    )
  }

  return {
    inspectWorktreeDeletion,

    async reclaimWorktrees(targets: readonly ReclaimTarget[], options: ReclaimOptions = {}): Promise<ReclaimAnswer> {
      // For a path given twice the later target wins but keeps the earlier place: A, B, A becomes
      // A, B with the last A.
      const chosen = [...new Map(targets.map((one) => [one.worktreePath, one])).values()]
      const inspected = await inspectAll(chosen)
      // Reads the map at the time of the call, so after a second inspection it gives the newer
      // guard.
      const guardOf = (target: ReclaimTarget) => {
        const found = inspected.get(target)!
        return 'guard' in found ? found.guard : undefined
      }
      const outer = findOuter(chosen)
      const isInTurn = (target: ReclaimTarget) =>
        outer.has(normalizePath(target.worktreePath)) ||
        (options.deleteBranches === true && restsOnOthers(guardOf(target)))
      const sideBySide = chosen.filter((target) => !isInTurn(target))
      const outcomes = new Map<ReclaimTarget, ReclaimedWorktree | ReclaimSkip>()
      await mapSettledWithConcurrency(sideBySide, removedAtOnce, async (target) =>
        outcomes.set(target, await remove(target, inspected.get(target)!, options)),
      )
      // This also passes over the targets removed above, to delete their branches one at a time.
      // Inner worktrees come first, so an outer one is judged after those inside it had their
      // turn.
      for (const target of innerFirst(chosen)) {
        // The answer is the same as in the filter above, since a target's inspection is replaced
        // only after this check in its own turn.
        if (isInTurn(target)) {
          // The first inspection may be out of date by now: earlier turns may have removed
          // worktrees inside this one or a branch that held its commits.
          const now = await inspectAll([target])
          inspected.set(target, now.get(target)!)
          outcomes.set(target, await remove(target, now.get(target)!, options))
        }
        const outcome = outcomes.get(target)!
        if (options.deleteBranches && !('kind' in outcome))
          outcomes.set(target, await deleteBranch(outcome, guardOf(target)!, options))
      }
      const answer: ReclaimAnswer = { removed: [], skipped: [] }
      // The answer follows the order of the request and not the order in which removals finished.
      for (const target of chosen) {
        const outcome = outcomes.get(target)!
        if ('kind' in outcome) answer.skipped.push(outcome)
        else answer.removed.push(outcome)
      }
      return answer
    },
  }
}

/** The paths of those in which others of them lie, such as the ones of sub-agents. */
function findOuter(targets: readonly ReclaimTarget[]): ReadonlySet<string> {
  const paths = new Set(targets.map(({ worktreePath }) => normalizePath(worktreePath)))
  const outer = new Set<string>()
  // Walks from each path up to the root. With /r/w and /r/w/x/a chosen, the second passes /r/w/x
  // and then finds /r/w, which is therefore outer.
  for (const path of paths)
    for (let above = posix.dirname(path); above !== posix.dirname(above); above = posix.dirname(above))
      if (paths.has(above)) outer.add(above)
  return outer
}

/**
 * Whether the worktree's commits are on no remote and have not landed, so that they may be safe only with the branch of
 * another one that goes.
 */
const restsOnOthers = (guard: WorktreeDeletionGuard | undefined): boolean =>
  guard?.unpushed.kind === 'no-upstream' && !guard.unpushed.landedOn && !guard.mergedPullRequest
