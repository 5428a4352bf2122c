/*
 * Judges whether a branch's work is in its target, by containment, copies or a squash, and plans
 * or predicts a replay of what is left. Names go through `resolve` first, so that all later reads
 * work on fixed commits. `compare` then does the costly reading, and its remembered result serves
 * the judgement, the squash lookup and both replay methods. `findUnlandedOf` also asks the
 * branch's reflog, since a merged branch and one that never had work both look contained. Those
 * two landing checks turn ordinary failures into an `unknown` answer, while `findSquashed` and
 * `planReplay` let them through.
 */
import { isCancellation, throwIfCancelled, unlessCancelled } from '#common/async/cancellation.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import { once } from '#common/collections/once.ts'
import type { CacheController } from '#common/collections/promise-cache.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { failedCheck } from '../bases/conflict-prediction.ts'
import type { SubProviderContext } from '../context.ts'
import { getShallowStamp } from '../refs/commit-answers.ts'
import type { Commit, HistoryReads } from './histories.ts'
import { isHeldByTarget, reachableFrom, readLandings, type Landings } from './landings.ts'
import { mergeTrees, readTreeId } from './merge-trees.ts'
import { planReplay, predictReplay, type Ends } from './replay.ts'
import type { LandedGitSubProvider, Landing } from './types.ts'

const timeLimitMs = 60_000
const maxRememberedJudgements = 5000
const maxRememberedComparisons = 100
/** More commits than these are taken for unlanded where no copy of them is found. */
const maxLookedAtCommits = 50

/** Entries by which a branch got a commit of its own, unlike its creation, a reset or a fast-forward. */
const ownWork = /^(?:commit|cherry-pick|revert|am)\b/
const maxLookedAtEntries = 10

type Tips = Pick<Ends, 'headSha' | 'targetSha'>

/** The only one that says whether a branch's work is in its target, and which of it isn't. */
export function createLandedSubProvider({ git, cache, provider }: SubProviderContext): LandedGitSubProvider {
  /** What was judged of each repository, by the two commits and how much of their history is here. */
  const judgements = new LruMap<string, Landing>(maxRememberedJudgements)
  const comparisons = new LruMap<string, Landings>(maxRememberedComparisons)

  /** Fixed here: a ref that moved between the reads would mix two answers. */
  async function resolve({ cwd, signal }: HistoryReads, head: string, target: string): Promise<Ends> {
    refuseOptionLike(head, target)
    // To git, a tag of the branch's name would come first. It gives up at a branch named `HEAD@{upstream}`.
    const branches = isValidRefName(target) ? [headsPrefix + target, remotesPrefix + target] : []
    // The order sets the precedence: for `origin/main`, a local branch of that name wins, then the
    // remote one, then the name as given. A target that is no valid ref name, such as an
    // expression, is tried only as given.
    const [headSha, ...targets] = await provider.refs.resolveCommits(cwd, [head, ...branches, target], signal)
    const targetSha = targets.find(Boolean)
    if (headSha && targetSha) return { headSha, targetSha, target }
    throw new Error(`There is no commit or branch named '${headSha ? target : head}'.`)
  }

  const readShallowStamp = ({ cwd }: HistoryReads) => getShallowStamp({ provider, repoPath: cwd })
  // Fetching more history can change the answer while both commits stay the same, so the shallow
  // stamp belongs in the key. No path can contain the NUL between the parts, so two keys can't run
  // together.
  const keyOf = async (reads: HistoryReads, { headSha, targetSha }: Tips) =>
    [reads.cwd, headSha, targetSha, await readShallowStamp(reads)].join('\0')

  // A failed read throws before anything is stored, so the next call tries again.
  async function compare(reads: HistoryReads, tips: Tips): Promise<Landings> {
    const key = await keyOf(reads, tips)
    const found = comparisons.get(key) ?? (await readLandings(reads, tips.headSha, tips.targetSha))
    comparisons.set(key, found)
    return found
  }

  // The order of the cases matters: each later one relies on the earlier ones having returned.
  async function judge(reads: HistoryReads, tips: Tips): Promise<Landing> {
    const found = await compare(reads, tips)
    const { own, ownPaths, boundary, squashedUpTo, copies } = found
    if (own.length === 0) return { is: 'landed', how: 'contained' }
    // In a complete clone, no boundary means unrelated histories. That goes on below, where
    // `isNoLoss` finds no fork and keeps every commit that changes files.
    if (boundary.length === 0 && (await readShallowStamp(reads)) !== '')
      return { is: 'unknown', reason: 'This clone lacks the history in which the two branches have parted.' }
    // Beside work that has landed, commits that change no file are forgotten. Alone, they are all that the branch has.
    const isEmpty = ({ sha, parents }: Commit) => parents.length < 2 && !ownPaths.get(sha)?.size
    // Without this, a branch of two empty commits would pass `isNoLoss` twice and count as landed.
    if (own.every((commit) => isEmpty(commit) && !copies.has(commit.sha)))
      return { is: 'unlanded', commits: own.map(({ sha }) => sha) }
    // This walks `own` once, so it needs children listed before their parents.
    const squashed = reachableFrom(own, squashedUpTo)
    // With C, B and A, the newest first, a squash up to B and a copy of C, nothing is left to
    // check.
    const left = own.filter(({ sha }) => !copies.has(sha) && !squashed.has(sha))
    const readTargetTree = once(() => readTreeId(reads, tips.targetSha))
    const unlanded: string[] = []
    // Of 60 commits left, the last 10 are reported as unlanded without a check.
    for (const [at, commit] of left.entries())
      if (at >= maxLookedAtCommits || !(await isNoLoss(reads, commit, found, readTargetTree))) unlanded.push(commit.sha)
    if (unlanded.length > 0) return { is: 'unlanded', commits: unlanded }
    // Merges have no entry in `ownPaths`, so they count as copied here, like empty commits. One
    // commit that landed in any other way makes the whole answer `squashed`.
    const isCopied = own.every(({ sha }) => copies.has(sha) || !ownPaths.get(sha)?.size)
    return { is: 'landed', how: isCopied ? 'copied' : 'squashed' }
  }

  // Whether dropping a commit would lose nothing. Expects one that is neither copied nor part of a
  // squash, as `judge` has filtered them.
  async function isNoLoss(
    reads: HistoryReads,
    { sha, tree, parents }: Commit,
    { boundary: [fork], ownPaths, pathsOnTarget }: Landings,
    readTargetTree: () => Promise<string>,
  ): Promise<boolean> {
    if (parents.length > 1) {
      // Nobody has done anything in a merge that is as git makes it.
      const [ours = '', theirs = '', ...others] = parents
      if (others.length > 0) return false
      const merged = await mergeTrees(reads, { ours, theirs }).catch(unlessCancelled(reads.signal))
      // A merge that couldn't be redone leaves `merged` undefined, which fails the first
      // comparison and so counts the commit as unlanded.
      return merged?.conflicts.length === 0 && merged.tree === tree
    }
    // Merges have returned above, and for other commits `readLandings` has asked for the paths.
    const paths = ownPaths.get(sha)!
    if (paths.size === 0) return true
    // Where the target has touched none of these files, it can't hold the change, which spares the
    // trial merges.
    if (!fork || paths.isDisjointFrom(pathsOnTarget)) return false
    return isHeldByTarget(reads, { sha, parents }, { target: await readTargetTree(), fork: fork.tree })
  }

  async function findUnlanded(repoPath: string, head: string, target: string, signal?: AbortSignal): Promise<Landing> {
    const limit = AbortSignal.timeout(timeLimitMs)
    // Either signal stops the reads. They stay apart so that the handler below can tell which one
    // it was.
    const reads = { git, cwd: repoPath, signal: signal ? AbortSignal.any([signal, limit]) : limit }
    try {
      const tips = await resolve(reads, head, target)
      const key = await keyOf(reads, tips)
      const landing = judgements.get(key) ?? (await judge(reads, tips))
      // An unknown answer may come from a passing state, so it is worked out anew each time.
      if (landing.is !== 'unknown') judgements.set(key, landing)
      return landing
    } catch (err) {
      // This has to come first: a caller's own cancellation would otherwise be reported as a
      // comparison that took too long.
      throwIfCancelled(signal)
      if (limit.aborted || isCancellation(err))
        return { is: 'unknown', reason: 'Comparing the branch with its target took too long.' }
      if (isPassThroughError(err)) throw err
      return { is: 'unknown', reason: errorMessage(err) }
    }
  }

  /** Whether the branch had a commit of its own that its target has by now. Its log may have lost the oldest. */
  async function hadWork(repoPath: string, branch: string, target: string, signal?: AbortSignal): Promise<boolean> {
    const remotes = await provider.remotes.getRemoteNames(repoPath, signal)
    // A target that is the branch itself or its remote counterpart, as `origin/topic` is for
    // `topic`, holds its commits merely because they were pushed.
    if ([branch, ...remotes.map((remote) => `${remote}/${branch}`)].includes(shortRefName(target))) return false
    const entries = await provider.refs.getReflogEntries(repoPath, headsPrefix + branch, {}, signal)
    // An entry `commit (amend): …` matches too. The commit that an amend replaced is usually no
    // ancestor of the target, so it decides nothing.
    const candidates = new Set(entries.filter(({ message }) => ownWork.test(message)).map(({ sha }) => sha))
    const { targetSha } = await resolve({ git, cwd: repoPath, signal }, headsPrefix + branch, target)
    for (const sha of candidates.values().take(maxLookedAtEntries))
      if (await provider.commits.isAncestorOf(repoPath, sha, targetSha, signal)) return true
    return false
  }

  return {
    findUnlanded,

    async findUnlandedOf(repoPath, branch, target, signal) {
      const landing = await findUnlanded(repoPath, headsPrefix + branch, target, signal)
      // Copied and squashed work proves that the branch had some, so only a contained one needs
      // its log read. The time limit of `findUnlanded` doesn't cover that.
      if (landing.is !== 'landed' || landing.how !== 'contained') return landing
      try {
        return (await hadWork(repoPath, branch, target, signal)) ? landing : { is: 'untouched' }
      } catch (err) {
        if (isPassThroughError(err)) throw err
        return { is: 'unknown', reason: errorMessage(err) }
      }
    },

    async findSquashed(repoPath, head, target, signal) {
      const reads = { git, cwd: repoPath, signal }
      return (await compare(reads, await resolve(reads, head, target))).squashedUpTo
    },

    async planReplay(repoPath, head, target, options = {}, signal) {
      const reads = { git, cwd: repoPath, env: options.env, signal }
      // Passing `compare` lets the plan use the remembered comparison instead of reading it again.
      return planReplay({ provider }, reads, await resolve(reads, head, target), options, compare)
    },

    async predictReplay(repoPath, head, target, { ref = target } = {}, signal) {
      const reads = { git, cwd: repoPath, signal }
      try {
        if (!(await git.supports('git:merge-tree:write-tree'))) return failedCheck('unsupported')
        const ends = await resolve(reads, head, target)
        const load = async (controller: CacheController, cancellation: AbortSignal) => {
          // The load runs under the signal that the cache hands it, in place of this caller's.
          const shared = { ...reads, signal: cancellation }
          const plan = await planReplay({ provider }, shared, ends, { ref }, compare)
          // What the target's log says of it may be another thing tomorrow.
          if (plan.fork) controller.invalidate()
          return predictReplay(shared, ends, plan, await compare(shared, ends))
        }
        // `ref` is part of the key because the plan depends on it, even where both commits are the
        // same.
        const key = `rebase:${ends.headSha}:${ends.targetSha}:${ref}`
        // Without `await`, a rejection would bypass the `catch` below and reach the caller.
        return await cache.conflictDetection.getOrCreate(repoPath, key, load, { cancellation: signal })
      } catch (err) {
        if (isPassThroughError(err)) throw err
        return { ...failedCheck('other'), message: errorMessage(err) }
      }
    },
  }
}
