/*
 * Compares revisions, the index and the working tree, as patch text, as counts or as a list of
 * changed files. Arguments for `git diff` are assembled first, and one shared runner executes
 * them. Where a side cannot be resolved because the commit is a root or the repository has no
 * commits yet, `getDiff` and `getDiffStatus` run again with the empty tree in its place, so that
 * everything shows as added. That second attempt is made after a failure, so ordinary comparisons
 * do not pay for the check.
 */
import { isUncommittedRevision, stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { parseDiffShortStat } from '#backend/git/parsers/diff-stats.ts'
import { logFileToChange } from '#backend/git/parsers/log-commits.ts'
import { parseChangeLines } from '#backend/git/parsers/log-files.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import { gitErrorPatterns } from '#backend/git/process/error-patterns.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { literalPathspec, pathspecBatches, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { showsNoCommits } from '../commits/ancestry.ts'
import { renameArgument } from '../commits/log-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import type { DiffGitSubProvider, RangeNotation } from './types.ts'

type Comparisons = Pick<DiffGitSubProvider, 'getDiff' | 'getChangedFilesCount' | 'getDiffStatus' | 'getEmptyTreeRetry'>

const namesHead = (rev: string | undefined): boolean => rev?.toUpperCase() === 'HEAD'

/**
 * Splits at the first two or three dots: 'a...b' gives 'a', '...' and 'b'. Either side may come
 * back empty, as in '..b'; text without two dots in a row gives undefined.
 */
function splitRange(range: string): { left: string; notation: RangeNotation; right: string } | undefined {
  const [, left, notation, right] = /^(.*?)(\.\.\.?)(.*)$/s.exec(range) ?? []
  return notation ? { left: left!, notation: notation as RangeNotation, right: right! } : undefined
}

/** Appends the revisions of a comparison, and answers what it starts from. */
export function pushComparisonArgs(
  to: string,
  from: string | undefined,
  args: string[],
  notation?: RangeNotation,
): string {
  // Has to come before anything is pushed: the revisions go in front of `--`, where a leading dash
  // would make them options.
  refuseOptionLike(to, from)
  // Git has no name for uncommitted changes: the index is asked for with `--staged`, and the
  // working tree by leaving out the second revision.
  if (isUncommittedRevision(to)) {
    if (to === stagedRevision) args.push('--staged')
    if (from) args.push(from)
    return from || 'HEAD'
  }
  if (!from) {
    // Without a start, a commit is compared with its first parent: 'b' gives 'b^' and 'b'. HEAD or
    // an empty name instead means HEAD against the working tree, so a single argument is pushed.
    const start = to === '' || namesHead(to) ? 'HEAD' : `${to}^`
    args.push(...(start === 'HEAD' ? [start] : [start, to]))
    return start
  }
  // An empty `to` is the working tree, which cannot be the end of a range, so the notation is
  // dropped.
  args.push(...(to === '' ? [from] : notation ? [from + notation + to] : [from, to]))
  return from
}

export function createComparisons({ git, provider }: SubProviderContext): Comparisons {
  const runDiff = async (
    repoPath: string,
    args: string[],
    cancellation: AbortSignal | undefined,
    env?: NodeJS.ProcessEnv,
  ) =>
    (await git.run({ cwd: repoPath, configs: await git.getDiffReadConfigs(), cancellation, env }, 'diff', ...args))
      .stdout

  const relativePaths = (repoPath: string, paths: readonly string[] = []) => [
    ...new Set(paths.map((path) => getRelativePath(path, repoPath))),
  ]

  // `--parents` prints the commit followed by its parents, so a single word means that there are
  // none. A revision that git can't resolve exits with another code than 0 and counts as no root.
  async function isRootCommit(repoPath: string, rev: string): Promise<boolean> {
    const { stdout, exitCode } = await git.run(
      { cwd: repoPath, errors: 'ignore' },
      'rev-list',
      '--parents',
      '-n1',
      rev,
      '--',
    )
    return exitCode === 0 && /^\w+$/.test(stdout.trim())
  }

  const comparisons: Comparisons = {
    async getDiff(repoPath, asked, askedFrom, options = {}, signal) {
      const { paths, uris, context = 3, renames, similarityThreshold, fullIds, index } = options
      // An empty list of paths means nothing to compare. Passed on, it would leave no pathspec,
      // and git would then compare everything.
      if (paths?.length === 0) return undefined
      const args = [`-U${context}`, '--no-ext-diff', ...(fullIds ? ['--full-index'] : [])]
      if (renames !== undefined) args.push(renames ? renameArgument(similarityThreshold) : '--no-renames')
      const range = splitRange(asked)
      // A range takes precedence over the separate start and notation. An empty left side means
      // HEAD, so '..b' starts from HEAD.
      const [to, givenFrom, notation] = range
        ? [range.right, range.left || 'HEAD', range.notation]
        : [asked, askedFrom, options.notation]
      const from = pushComparisonArgs(to, givenFrom, args, notation)

      try {
        // Many paths can exceed the length of one command line, so they are split over several
        // runs. `Promise.all` keeps the order of the batches, and so the order of the joined
        // patches.
        const batches = paths ? pathspecBatches(paths, args) : [relativePaths(repoPath, uris).map(literalPathspec)]
        const patches = await Promise.all(
          batches.map((batch) => runDiff(repoPath, [...args, '--', ...batch], signal, index?.env)),
        )
        return { contents: patches.join(''), from, to, notation }
      } catch (err) {
        // Two failures are worth a second attempt: HEAD has no commit yet, or the parent that was
        // assumed for `to` doesn't exist. A parent that the caller named explicitly doesn't
        // qualify.
        const isUnborn = namesHead(from) && showsNoCommits(err)
        if (
          isUnborn ||
          (err instanceof GitError && !givenFrom && from === `${to}^` && (await isRootCommit(repoPath, to)))
        ) {
          const emptyTree = await provider.revision.getEmptyTreeSha(repoPath)
          // The retry starts from the empty tree, so neither condition can hold again and the
          // recursion ends. Where HEAD was asked for alone, the working tree replaces it, since
          // HEAD can't be resolved. The notation goes because a tree has no merge base.
          const retried = await comparisons.getDiff(
            repoPath,
            !givenFrom && namesHead(to) ? uncommittedRevision : to,
            emptyTree,
            { ...options, notation: undefined },
            signal,
          )
          // Puts back the revision that was asked for, which the retry may have replaced.
          return retried && { ...retried, to }
        }
        throw err
      }
    },

    async getChangedFilesCount(repoPath, to, from, { errors, uris, includeUntracked } = {}, signal) {
      refuseOptionLike(to)
      const args = ['--shortstat', '--no-ext-diff']
      // A range goes to git as it stands. With no `to` at all nothing is pushed, and git compares
      // the working tree with the index.
      if (to !== undefined && !from && splitRange(to)) args.push(to)
      else if (to !== undefined) pushComparisonArgs(to, from, args)
      try {
        const counts = parseDiffShortStat(
          await runDiff(repoPath, [...args, '--', ...relativePaths(repoPath, uris).map(literalPathspec)], signal),
        )
        // Untracked files exist in the working tree alone, so they count only where that is one
        // side of the comparison.
        const includesWorkingTree = !to || to === uncommittedRevision || (!from && namesHead(to))
        const untracked =
          includeUntracked && !uris?.length && includesWorkingTree
            ? await provider.status.getUntrackedFiles(repoPath, {}, signal)
            : []
        // Untracked files raise the number of files but not the lines: two changed files and one
        // untracked make 3. If nothing tracked changed, the counts start from zero.
        return untracked.length === 0
          ? counts
          : { additions: 0, deletions: 0, ...counts, files: (counts?.files ?? 0) + untracked.length }
      } catch (err) {
        const isTolerated = [gitErrorPatterns.noMergeBase, gitErrorPatterns.badRevision].some((pattern) =>
          pattern.test(errorMessage(err)),
        )
        if (errors === 'throw' || !isTolerated) throw err
        return undefined
      }
    },

    async getDiffStatus(repoPath, ref1OrRange, ref2, { renames = true } = {}, signal) {
      refuseOptionLike(ref1OrRange, ref2)
      const args = ['--raw', '--numstat', '--no-abbrev', '--no-ext-diff', renames ? '-M' : '--no-renames']
      // The `|| []` with `flat` removes an absent second revision, which as an empty argument
      // would make git fail.
      const read = (refs: { ref1OrRange: string; ref2?: string }) =>
        runDiff(
          repoPath,
          [
            ...args,
            ...[refs.ref1OrRange, refs.ref2 || []].flat().map((ref) => (ref === stagedRevision ? '--staged' : ref)),
            '--',
          ],
          signal,
        )
      const output = await read({ ref1OrRange, ref2 }).catch(async (err: unknown) => {
        // The second `read` stands outside this `catch`, so there is at most one retry, and its
        // failure reaches the caller.
        const retry = err instanceof GitError && (await comparisons.getEmptyTreeRetry(repoPath, ref1OrRange, ref2, err))
        if (!retry) throw err
        return read(retry)
      })
      return parseChangeLines(output).map((file) => logFileToChange(file, repoPath))
    },

    async getEmptyTreeRetry(repoPath, ref1OrRange, ref2, failure) {
      // Without commits, the empty tree stands in for HEAD on whichever side names it.
      if ((namesHead(ref1OrRange) || namesHead(ref2)) && showsNoCommits(failure)) {
        const emptyTree = await provider.revision.getEmptyTreeSha(repoPath)
        return {
          ref1OrRange: namesHead(ref1OrRange) ? emptyTree : ref1OrRange,
          ref2: namesHead(ref2) ? emptyTree : ref2,
        }
      }
      const range = ref2 ? undefined : splitRange(ref1OrRange)
      // Recognizes a commit against its own parent, written as two revisions or as a range:
      // 'main^..main' gives 'main^' and 'main'. A three-dot range stays whole and gets no retry.
      const [first, second] = range?.notation === '..' ? [range.left, range.right] : [ref1OrRange, ref2]
      if (!second || (first !== `${second}^` && first !== `${second}~1`) || !(await isRootCommit(repoPath, second)))
        return undefined
      return { ref1OrRange: await provider.revision.getEmptyTreeSha(repoPath), ref2: second }
    },
  }
  return comparisons
}
