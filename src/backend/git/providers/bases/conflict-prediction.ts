/*
 * Predicts conflicts by letting `git merge-tree` merge in the object database, which leaves the
 * working tree and the index alone. Merging a branch takes one such step. Commits take a chain of
 * steps, and uncommitted changes are first recorded as a stash commit and then merged. Results are
 * cached under a key made of their inputs. Failures of git mostly become results with a reason,
 * while cancellations and similar errors are thrown.
 */
import type { CacheController } from '#common/collections/promise-cache.ts'
import type { ConflictCheckFailure, ConflictCheckResult, PredictedConflict } from '#common/git/conflict-check.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { failureText } from '#backend/git/errors/failure-output.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { gitErrorPatterns } from '#backend/git/process/error-patterns.ts'
import { GitError, isPassThroughError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'
import type { ConflictPrediction } from './types.ts'

const failureMessages: Record<ConflictCheckFailure, string> = {
  unsupported: 'Unable to detect conflicts because Git 2.45 or later is required',
  noParent: 'Unable to detect conflicts because the selection includes the initial commit',
  noMergeBase: "Unable to detect conflicts because the branches don't share a common history",
  refNotFound: "Unable to detect conflicts because the branch or commit doesn't exist",
  other: 'Unable to detect conflicts',
}

export const failedCheck = (reason: ConflictCheckFailure): ConflictCheckResult => ({
  status: 'error',
  reason,
  message: localize(failureMessages[reason]),
})

/**
 * A merge with conflicts is still `ok`, since git writes a tree for it too and a next step can
 * build on that.
 */
type MergeTreeStep =
  | { ok: true; treeOid: string | undefined; conflicts: { path: string }[] }
  | { ok: false; reason: ConflictCheckFailure }

/** Logs why git could not merge. `notFound` and `invalid` begin the lines for names that it does not know. */
function explainFailure(
  err: unknown,
  ours: string,
  theirs: string,
  notFound: string,
  invalid: string,
): ConflictCheckFailure {
  const text = failureText(err)
  // The first pattern that matches decides. For a bad revision, the text from the first quote on
  // is appended, so "bad revision 'x'" is logged as "Invalid revision: 'x'".
  const [reason, message]: [ConflictCheckFailure, string] =
    gitErrorPatterns.notAValidObjectName.test(text) || /not something we can merge|could not parse as tree/i.test(text)
      ? ['refNotFound', notFound]
      : gitErrorPatterns.badRevision.test(text)
        ? ['refNotFound', invalid + text.slice(text.indexOf("'"))]
        : gitErrorPatterns.noMergeBase.test(text) || /refusing to merge unrelated histories/i.test(text)
          ? ['noMergeBase', `Unable to merge '${ours}' and '${theirs}' as they have no common ancestor`]
          : ['other', 'Failed to execute merge-tree for conflict check']
  // The names go only to the log. The caller's message is chosen by the reason alone.
  Logger.error(err, message)
  return reason
}

function toResult(step: MergeTreeStep, conflict: Omit<PredictedConflict, 'files'>): ConflictCheckResult {
  if (!step.ok) return failedCheck(step.reason)
  const { treeOid, conflicts: files } = step
  return files.length === 0
    ? { status: 'clean', treeOid }
    : { status: 'conflicts', conflict: { ...conflict, files }, treeOid }
}

export function createConflictPrediction({ git, cache }: SubProviderContext): ConflictPrediction {
  /** Without a merge base, git finds it. */
  async function runMergeTreeStep(
    cwd: string,
    mergeBase: string | undefined,
    ours: string,
    theirs: string,
    cancellation: AbortSignal,
  ): Promise<MergeTreeStep> {
    // These options make the output easy to split: the tree's id, then each conflicted path once,
    // unquoted and ended by NUL, with no messages after them.
    const args = [
      'merge-tree',
      '--write-tree',
      '-z',
      '--name-only',
      '--no-messages',
      mergeBase && `--merge-base=${mergeBase}`,
    ]
    try {
      const { stdout, stderr } = await git.run({ cwd, cancellation, expectedExitCodes: [1] }, ...args, ours, theirs)
      // Git ends with 1 for conflicts, but also for a name that it can't merge.
      if (!stdout && stderr) throw new Error(stderr)
      // Output of 'id\0a b\0' gives the tree 'id' and the path 'a b'. The filter drops the empty
      // string behind the last NUL.
      const [treeOid, ...paths] = stdout.split('\0').filter(Boolean)
      return { ok: true, treeOid, conflicts: paths.map((path) => ({ path })) }
    } catch (err) {
      // Rethrown before anything is explained, so that it isn't reported as a failed check.
      if (isPassThroughError(err)) throw err
      const reason = mergeBase
        ? explainFailure(
            err,
            ours,
            theirs,
            `'${ours}' or '${theirs}' not found - ensure the branches/commits exist`,
            'Invalid revision: ',
          )
        : explainFailure(
            err,
            ours,
            theirs,
            `'${theirs}' or '${ours}' not found - ensure the branches exist and are fully qualified (e.g. 'refs/heads/main')`,
            'Invalid branch name: ',
          )
      return { ok: false, reason }
    }
  }

  /** Nothing when git can't resolve them all. */
  const resolveAll = (cwd: string, revisions: string[], cancellation: AbortSignal | undefined, read: string) =>
    git
      .run({ cwd, cancellation }, 'rev-parse', ...revisions)
      .then(({ stdout }) => stdout.split('\n').filter(Boolean), goOnWithout(read))

  /** A failure is not kept. */
  function cached(
    repoPath: string,
    key: string,
    cancellation: AbortSignal | undefined,
    read: (signal: AbortSignal) => Promise<ConflictCheckResult>,
  ) {
    const load = async (controller: CacheController, signal: AbortSignal) => {
      const result = await read(signal)
      // The next request then asks git again, for instance after a missing branch was created.
      if (result.status === 'error') controller.invalidate()
      return result
    }
    return cache.conflictDetection.getOrCreate(repoPath, key, load, { cancellation })
  }

  /** Each commit is applied to the tree that the one before it left, conflicts or not. */
  async function checkForPotentialConflicts(
    repoPath: string,
    commits: { sha: string; parent: string }[],
    target: string,
    stopOnFirstConflict: boolean,
    signal: AbortSignal,
  ): Promise<ConflictCheckResult> {
    // From the first step on, one side is a bare tree and not a commit, which takes a newer git
    // than merging two branches.
    if (!(await git.supports('git:merge-tree:trees'))) return failedCheck('unsupported')
    const trees = await git
      .run({ cwd: repoPath, cancellation: signal }, 'rev-parse', `${target}^{tree}`)
      .catch((err: unknown) => {
        // Only a failure of git itself is read as a missing target.
        if (!(err instanceof GitError)) throw err
        Logger.error(err, `Failed to resolve target branch '${target}'`)
      })
    let treeOid = trees?.stdout.trim()
    if (!treeOid) return failedCheck('refNotFound')
    const shas: string[] = []
    const paths = new Set<string>()
    for (const { sha, parent } of commits) {
      // With the commit's parent as merge base, the merge brings in just what that commit changed,
      // as a cherry-pick would. For commits that add a, b and c to a target with its own b and c,
      // the first step is clean and the other two report b and c.
      const step = await runMergeTreeStep(repoPath, parent, treeOid, sha, signal)
      if (!step.ok) return failedCheck(step.reason)
      treeOid = step.treeOid ?? treeOid
      // Several commits can conflict in one file, which is listed once.
      for (const { path } of step.conflicts) paths.add(path)
      if (step.conflicts.length > 0) shas.push(sha)
      // Checked after the commit and its paths are noted, so the result includes the conflict that
      // ended the loop.
      if (stopOnFirstConflict && shas.length > 0) break
    }
    if (!shas[0]) return { status: 'clean', treeOid }
    // `branch` holds the first commit that conflicts, while `shas` lists them all in the order
    // applied.
    const conflict = { repoPath, branch: shas[0], target, files: Array.from(paths, (path) => ({ path })), shas }
    // The flag repeats what was asked for, so it is also true when the conflict was in the last
    // commit.
    return { status: 'conflicts', conflict, treeOid, stoppedOnFirstConflict: stopOnFirstConflict }
  }

  return {
    async getPotentialMergeConflicts(repoPath, branch, target, cancellation) {
      // Comes first because the names become plain arguments of git, where a leading dash means an
      // option.
      refuseOptionLike(branch, target)
      if (!(await git.supports('git:merge-tree:write-tree'))) return failedCheck('unsupported')
      // The key holds the names as given and not their commits, so it stays the same when a branch
      // moves. A kept answer has to be dropped at such a move.
      return cached(repoPath, `merge:${branch}:${target}`, cancellation, async (signal) =>
        toResult(await runMergeTreeStep(repoPath, undefined, branch, target, signal), { repoPath, branch, target }),
      )
    },

    async getPotentialApplyConflicts(repoPath, target, shas, { stopOnFirstConflict = false } = {}, cancellation) {
      refuseOptionLike(target, ...shas)
      // Returns before `rev-parse` would be run without any revision.
      if (shas.length === 0) return { status: 'clean' }
      return cached(
        repoPath,
        `apply:${target}:${shas.join(',')}:${stopOnFirstConflict}`,
        cancellation,
        async (signal) => {
          // `^` takes the first parent. An initial commit has none, which makes the whole command
          // fail and leaves no list, hence 'noParent' below.
          const parents = await resolveAll(
            repoPath,
            shas.map((sha) => `${sha}^`),
            signal,
            "the commits' parents",
          )
          if (!parents || parents.length < shas.length) return failedCheck(parents ? 'refNotFound' : 'noParent')
          // Git prints one line for each revision in the order given, so parents and commits pair
          // up by index. A shorter list was turned away above.
          const commits = shas.map((sha, index) => ({ sha, parent: parents[index]! }))
          return checkForPotentialConflicts(repoPath, commits, target, stopOnFirstConflict, signal)
        },
      )
    },

    async getPotentialStashReapplyConflicts(repoPath, target, cancellation) {
      refuseOptionLike(target)
      if (!(await git.supports('git:merge-tree:trees'))) return failedCheck('unsupported')
      // Writes a commit for the changes without adding it to the stash list or touching the files.
      // It prints nothing when there is nothing to record, which counts as clean, unlike a failed
      // command.
      const created = await git
        .run({ cwd: repoPath, cancellation }, 'stash', 'create')
        .catch(goOnWithout('a record of the changes'))
      const stash = created?.stdout.trim()
      if (!stash) return created ? { status: 'clean' } : failedCheck('other')
      // The first parent of a stash is the commit that was checked out. With it as merge base,
      // only the uncommitted changes are merged into the target.
      const [tree, parent] =
        (await resolveAll(repoPath, [`${stash}^{tree}`, `${stash}^`], cancellation, 'the recorded changes')) ?? []
      if (!parent) return failedCheck('other')
      // Every stash is a new commit, but its tree and parent stay while the changes do.
      return cached(repoPath, `reapply:${target}:${tree}.${parent}`, cancellation, async (signal) =>
        toResult(await runMergeTreeStep(repoPath, parent, target, stash, signal), { repoPath, branch: stash, target }),
      )
    },
  }
}
