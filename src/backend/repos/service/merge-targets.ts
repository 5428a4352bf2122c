/*
 * Finds, stores and reports the branch that a branch is meant to merge into. A branch can have two
 * stored targets, one chosen by the user and one detected, while the effective target is worked
 * out by the branch base lookup under a time budget. Reads and the recording of detected targets
 * log a failure and give a neutral answer, whereas setting a target throws coded errors. A stored
 * change is followed by a `git-changed` event with the merge target scope.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { MergeBaseAnswer, MergeTargetErrorCode, MergeTargetState } from '#common/git/merge-targets.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { failureLevel } from '#backend/git/process/failure-level.ts'
import { UnableToFindGitError } from '#backend/git/process/errors.ts'
import { readCurrentHead } from '../facade/current-head.ts'
import { withinBudget } from '../facade/read-budget.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { resolveBranchBase } from '../summaries/branch-base.ts'
import { readMergeBase } from '../summaries/merge-base.ts'
import type { GitServiceParts } from './parts.ts'

class MergeTargetError extends CodedError {
  override name = 'MergeTargetError'

  constructor(code: MergeTargetErrorCode, message: string) {
    super(code, message)
  }
}

/** The person's target always wins over the detected one. */
export interface MergeTargets {
  user: string | null
  detected: string | null
}

/**
 * `previous` is the detected target that was replaced, or null if there was none. `branch` is null
 * when the worktree is on no branch, which is answered as 'not-recorded'.
 */
export type ReportedMergeTarget = { branch: string | null; target: string } & (
  | { kind: 'saved-target-wins'; saved: string }
  | { kind: 'recorded'; previous: string | null }
  | { kind: 'unchanged' | 'not-recorded' }
)

/**
 * Git could take a name with a leading dash for an option.
 */
const isUsableName = (name: string) => name !== '' && !name.startsWith('-')

async function readTargets({ branches }: RepositoryHandle, branch: string): Promise<MergeTargets> {
  // The defaults turn an absent value into null. Setting a target relies on that when it compares
  // the stored value with null.
  const [user = null, detected = null] = await Promise.all([
    branches.getStoredUserMergeTargetBranchName(branch),
    branches.getStoredDetectedMergeTargetBranchName(branch),
  ])
  return { user, detected }
}

/** The effective target, or with `ignoreUserTarget` the automatic one. */
async function resolveTarget(repo: RepositoryHandle, branch: string, signal: AbortSignal, ignoreUserTarget = false) {
  const { base } = await resolveBranchBase(repo, branch, signal, { measureSelfAgainstUpstream: true, ignoreUserTarget })
  return base?.ref ?? null
}

async function readState(repo: RepositoryHandle, branch: string): Promise<MergeTargetState | undefined> {
  // Only the branch that is checked out gets an answer. Any other leads to undefined, which the
  // caller reports as 'unknown', just like a lookup that ran out of time.
  if (!isUsableName(branch) || (await readCurrentHead(repo)).branch !== branch) return undefined
  const { user: saved, detected } = await readTargets(repo, branch)
  return withinBudget(async (signal) => {
    // Without a saved target the last two entries stay falsy and cost no lookup. The automatic
    // target is then the effective one: with nothing saved and `origin/main` effective,
    // `automatic` is `origin/main` too and `missing` is false.
    const [effective, automatic, kind] = await Promise.all([
      resolveTarget(repo, branch, signal),
      saved && resolveTarget(repo, branch, signal, true),
      saved && repo.branches.classifyMergeTarget(saved, signal),
    ])
    const missing = kind === 'missing'
    return { kind: 'known', saved, detected, automatic: saved ? automatic : effective, effective, missing } as const
  })
}

/** What is to be stored for a chosen target: nothing for the one that would be in force anyway. */
async function checkTarget(repo: RepositoryHandle, branch: string, target: string): Promise<string | null> {
  const timedOut = () => new MergeTargetError('merge-target-timeout', 'Checking the merge target timed out.')
  // An undefined kind means the budget ran out, which must not be mistaken for a missing branch.
  const kind = await withinBudget((signal) => repo.branches.classifyMergeTarget(target, signal))
  if (!kind) throw timedOut()
  if (kind === 'local')
    throw new MergeTargetError('merge-target-local', 'Only remote branches can be saved as a merge target.')
  if (kind === 'missing') throw new MergeTargetError('merge-target-not-found', 'That branch does not exist.')
  // The comparison with the automatic target is made only for the checked out branch. For another
  // one the choice is stored as given.
  if ((await readCurrentHead(repo)).branch !== branch) return target

  const automatic = await withinBudget((signal) =>
    resolveTarget(repo, branch, signal, true).catch((err: unknown) => {
      // A cancellation has to pass through, or running out of time would look like a branch
      // without an automatic target. Other failures count as having none, so the chosen target is
      // stored.
      if (isCancellation(err)) throw err
      return null
    }),
  )
  // Undefined is a timeout, while null is a finished lookup that found nothing.
  if (automatic === undefined) throw timedOut()
  // If `origin/main` is chosen and is also the automatic target, null is returned, and the caller
  // clears the saved target instead of pinning it.
  return automatic === target ? null : target
}

/** The branch that a worktree's work is meant to merge into, and where the two parted. */
export function createMergeTargetOperations({
  lib,
  events,
  logger,
}: Pick<GitServiceParts, 'lib' | 'events' | 'logger'>) {
  const announce = ({ path }: RepositoryHandle) =>
    events.emit('git-changed', { repoPath: path, scopes: ['merge-target'] })

  // Builds a handler for `catch`: it logs the failure with its facts and then answers the neutral
  // value, so that a background read doesn't fail its caller.
  const warnAnd =
    <Neutral>(neutral: Neutral, scope: string, message: string, facts: object) =>
    (err: unknown): Neutral => {
      // No neutral answer tells a person to install git.
      if (err instanceof UnableToFindGitError) throw err
      logger.child(scope)[failureLevel(err, 'warn')](message, { ...facts, err })
      return neutral
    }

  // `known` spares a second read when the caller has just read the stored targets. The answer is
  // true only after a new target was written.
  const storeDetected = repositoryOperation(lib, async (repo, branch: string, target: string, known?: MergeTargets) => {
    const { user, detected } = known ?? (await readTargets(repo, branch))
    if (user || detected === target) return false
    // Both an invalid reference and a check that ran out of time end here, so an unverified name
    // is not stored.
    if (!(await withinBudget((signal) => repo.refs.validateReference(target, {}, signal)))) return false
    // Without throwing, a failed write would still be announced and answered as recorded.
    await repo.branches.storeMergeTargetBranchName(branch, target, { throwOnError: true })
    announce(repo)
    return true
  })

  async function recordDetectedMergeTarget(repoPath: string, branch: string, target: string, known?: MergeTargets) {
    // Checked before the repository operation starts. False stands for an unusable name, nothing
    // to store and a logged failure alike.
    if (!isUsableName(branch) || !isUsableName(target)) return false
    return storeDetected(repoPath, branch, target, known).catch(
      warnAnd(false, 'recordDetectedMergeTarget', 'storing the detected merge target failed', {
        repoPath,
        branch,
        target,
      }),
    )
  }

  const readEffective = repositoryOperation(lib, async (repo) => {
    const branch = (await readCurrentHead(repo)).branch
    // Without a current branch, its empty value is passed on and no lookup starts.
    return branch && withinBudget((signal) => resolveTarget(repo, branch, signal))
  })
  const readStored = repositoryOperation(lib, readTargets)

  return {
    mergeBase: repositoryOperation(lib, (repo, target?: string): Promise<MergeBaseAnswer> =>
      readMergeBase(repo, target),
    ),

    getMergeTargetState: repositoryOperation(lib, async (repo, branch: string): Promise<MergeTargetState> => {
      const facts = { repoPath: repo.path, branch }
      const failed = warnAnd(undefined, 'getMergeTargetState', 'reading the merge target state failed', facts)
      // A failure, a timeout and a branch that isn't checked out all come out as 'unknown'.
      return (await readState(repo, branch).catch(failed)) ?? { kind: 'unknown' }
    }),

    /** Null without a branch or a target; undefined when it could not be read. */
    readEffectiveMergeTarget: (worktreePath: string): Promise<string | null | undefined> =>
      readEffective(worktreePath).catch(
        warnAnd(undefined, 'readEffectiveMergeTarget', 'reading the effective merge target failed', { worktreePath }),
      ),

    readMergeTargets: (repoPath: string, branch: string): Promise<MergeTargets | undefined> =>
      readStored(repoPath, branch).catch(
        warnAnd(undefined, 'readMergeTargets', 'reading the merge targets failed', { repoPath, branch }),
      ),

    recordDetectedMergeTarget,

    /** For a target that an agent names. */
    recordReportedMergeTarget: repositoryOperation(lib, async (repo, target: string): Promise<ReportedMergeTarget> => {
      const branch = (await readCurrentHead(repo)).branch
      if (!branch) return { kind: 'not-recorded', branch: null, target }
      const known = await readTargets(repo, branch)
      // Tested first, so a saved target is reported even when the agent names the very target that
      // was detected.
      if (known.user) return { kind: 'saved-target-wins', branch, target, saved: known.user }
      if (known.detected === target) return { kind: 'unchanged', branch, target }
      return (await recordDetectedMergeTarget(repo.path, branch, target, known))
        ? { kind: 'recorded', branch, target, previous: known.detected }
        : { kind: 'not-recorded', branch, target }
    }),

    setMergeTarget: repositoryOperation(lib, async (repo, branch: string, target: string | null): Promise<void> => {
      if (!isValidRefName(branch) || (target !== null && !isValidRefName(target)))
        throw new MergeTargetError('merge-target-invalid', 'That is not a branch name git accepts.')
      // A null target skips the checks and clears the saved one. A chosen target may turn into
      // null here as well, if it is the automatic one.
      const wanted = target && (await checkTarget(repo, branch, target))
      // Nothing is written or announced when the stored value is already the wanted one.
      if ((await readTargets(repo, branch)).user === wanted) return
      await repo.branches.storeUserMergeTargetBranchName(branch, wanted ?? undefined)
      announce(repo)
      // Reads the value back, so that a write that didn't take effect is reported. The event has
      // gone out by then, so views refresh in either case.
      if ((await readTargets(repo, branch)).user !== wanted)
        throw new MergeTargetError('merge-target-unsupported', 'The merge target was not saved.')
    }),
  }
}
