/*
 * Answers what a branch is measured against and where it merges to, from the ref list, the cache
 * and a set of memos. Each read first builds a question from the repository's current refs. For
 * inference, the question is extended with the commit to measure and with a record of what the
 * answer depends on. Cached merge targets are checked against the current refs before they are
 * returned.
 */
import { normalizePath } from '#backend/git/paths.ts'
import { headsPrefix, isDetachedHeadName } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { getRefTip } from '../refs/ref-list.ts'
import type { PriorityOption } from '../refs/types.ts'
import { readAheadOfBase } from './ahead-of-base.ts'
import { getAheadOfBaseConfigListing } from './config-listing.ts'
import { createConflictPrediction } from './conflict-prediction.ts'
import { createBaseMemos } from './memos.ts'
import { isMergeTargetCurrent, mergeTargetKey, resolveMergeTarget } from './merge-targets.ts'
import { createMergedStatusReads } from './merged-status.ts'
import { keepAheadOfBase } from './moved-bases.ts'
import type { BaseInferenceContext, BaseQuestion } from './question.ts'
import { createStoredMergeTargets, readBaseBranchName } from './stored-targets.ts'
import type { BranchBases } from './types.ts'

const attached = (branch: string | undefined) => (branch && !isDetachedHeadName(branch) ? branch : undefined)

/** What a branch is measured against and merges into. These are members of the sub-provider `branches`. */
export function createBranchBases(context: SubProviderContext): BranchBases {
  const { git, cache, provider } = context
  // Shared by all questions asked through the returned object, across repositories, so keys have
  // to name the repository.
  const memos = createBaseMemos()

  async function ask(
    path: string,
    { priority }: PriorityOption,
    signal: AbortSignal | undefined,
  ): Promise<BaseQuestion> {
    const repoPath = normalizePath(path)
    const refs = await provider.refs.getRefs(repoPath, signal)
    const commonPath = cache.getCommonPath(repoPath)
    // An answer worked out from an empty ref list is not pinnable: the cached reads below drop it
    // again, and an ahead-of-base result is marked as unpinned.
    return { git, cache, provider, memos, repoPath, commonPath, refs, priority, signal, pinnable: refs.length > 0 }
  }

  // Every inference gets its own set and its own `inputs`, since these are filled while it runs.
  const about = (question: BaseQuestion, from: string, dependsOn: string[]): BaseInferenceContext => ({
    ...question,
    from,
    dependsOn: new Set(dependsOn),
    inputs: {},
  })

  return {
    ...createStoredMergeTargets(context),
    ...createMergedStatusReads(context),
    ...createConflictPrediction(context),

    async getAheadOfBase(repoPath, name, options = {}, signal) {
      const branch = attached(name)
      const question = await ask(repoPath, options, signal)
      const ownRefs = branch === undefined ? [] : [headsPrefix + branch]
      const tip = ownRefs[0] && getRefTip(question.refs, ownRefs[0])
      // HEAD is asked for only when the name gives no tip, as for a detached HEAD or a branch that
      // isn't in the list.
      const head = tip ? undefined : await provider.branches.getCurrentBranchReference(repoPath, signal)
      const from = tip ?? head?.sha
      // A current reference without a commit is an unborn branch. Without any reference there is
      // nothing to measure.
      if (!from) return { reason: head ? 'unborn' : 'none', dependsOn: ownRefs }
      return readAheadOfBase(about(question, from, ownRefs), branch, options)
    },

    getAheadOfBaseAfterMove: async (repoPath, branch, previous, moved, signal) =>
      keepAheadOfBase(await ask(repoPath, {}, signal), branch, previous, moved),

    async getMergeTarget(repoPath, name, options = {}, signal) {
      const branch = attached(name)
      if (branch === undefined) return undefined
      const question = await ask(repoPath, options, signal)
      // Unlike `getAheadOfBase`, this doesn't fall back to HEAD.
      const tip = getRefTip(question.refs, headsPrefix + branch)
      if (!tip) return undefined

      const key = mergeTargetKey(branch, options)
      // Set only when the loader runs for this call. An entry that was already there may be out of
      // date and is checked first.
      let isFresh = false
      const read = () =>
        cache.getMergeTarget(
          repoPath,
          key,
          async (_commonPath, controller, readSignal) => {
            isFresh = true
            // The read runs under the signal that the cache hands in, not under this caller's.
            const inference = about({ ...question, signal: readSignal }, tip, [headsPrefix + branch])
            const entry = await resolveMergeTarget(inference, branch, options)
            if (!inference.pinnable) controller.invalidate()
            return entry
          },
          signal,
        )
      let entry = await read()
      if (!isFresh && !(await isMergeTargetCurrent(question, branch, entry, options))) {
        // The entry that comes next is returned without another check, so one call retries at most
        // once.
        cache.deleteMergeTarget(repoPath, key, entry)
        entry = await read()
      }
      return entry.selfAtTip && !options.keepSelfAtTip ? undefined : entry.result
    },

    getBaseBranchName: (repoPath, branch, options = {}, signal) =>
      cache.getBaseBranchName(
        repoPath,
        branch,
        async (commonPath, controller, readSignal) => {
          // Asks for the common path that the cache passes, so the answer doesn't hang on the
          // worktree that asked first.
          const question = await ask(commonPath, options, readSignal)
          const name = await readBaseBranchName(question, branch)
          if (!question.pinnable) controller.invalidate()
          return name
        },
        signal,
      ),

    getAheadOfBaseConfigListing: (repoPath, signal) => getAheadOfBaseConfigListing(context, repoPath, signal),
    // Neither a path nor a branch name can contain NUL, so the two parts can't run together.
    forgetBranchCreatedFrom: (repoPath, branch) =>
      memos.branchCheckedOutFrom.delete(`${cache.getCommonPath(repoPath)}\0${branch}`),
  }
}
