/*
 * Answers how commits relate to each other and to refs, by running git plumbing commands and
 * parsing what they print. Counts, reachability and the initial commit go through a cache map for
 * each kind of answer, keyed by the text of the question. Where an answer depends on names that
 * can move, or would need too large a key, the method goes past the map and asks git. The methods
 * share only the context they were created with and keep no state of their own.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { isFullSha, isUncommittedRevision } from '#common/git/revisions.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { unlessMissingRevision } from '../failed-reads.ts'
import { cachingOfCommits } from '../refs/commit-answers.ts'
import { authorArguments, exclusionArguments } from './log-arguments.ts'
import type { CommitsGitSubProvider, ReachabilityRef } from './types.ts'

/**
 * The part of the sub-provider that is built here. The parameters of the methods below get their
 * types from it.
 */
type AncestryReads = Pick<
  CommitsGitSubProvider,
  | 'getCommitCount'
  | 'getLeftRightCommitCount'
  | 'isAncestorOf'
  | 'filterUnpublishedShas'
  | 'getCommitReachability'
  | 'getInitialCommitSha'
>

/**
 * With shas of 40 digits and a space after each, 400 take 16,400 characters, well under the 32,767
 * that Windows allows for a command line.
 */
const shasPerCommandLine = 400

/** Git's words for a `HEAD` that names no commit yet. */
export const showsNoCommits = (err: unknown): boolean =>
  err instanceof GitError &&
  /(?:bad revision|ambiguous argument) '[^']*HEAD|does not have any commits yet/.test(err.message)

/**
 * None of the returned methods uses `this`, so they can be copied into a larger object or passed
 * around singly.
 */
export function createAncestryReads({ git, cache, provider }: SubProviderContext): AncestryReads {
  const read = async (repoPath: string, cancellation: AbortSignal | undefined, ...args: string[]) =>
    (await git.run({ cwd: repoPath, cancellation }, ...args)).stdout.trim()

  return {
    async getCommitCount(repoPath, rev, { excluding } = {}, cancellation) {
      refuseOptionLike(rev)
      const revisions = [rev, ...exclusionArguments(excluding)]
      // Git runs under the signal that the cache supplies. The caller's own signal goes to
      // `getOrCreate` instead, as it speaks for one caller and not for the entry.
      const count = async (_controller: unknown, signal: AbortSignal) => {
        return Number.parseInt(await read(repoPath, signal, 'rev-list', '--count', ...revisions, '--'), 10)
      }
      return cache.commitCount.getOrCreate(repoPath, revisions.join(' '), count, { cancellation })
    },

    async getLeftRightCommitCount(repoPath, range, { authors, excludeMerges } = {}, cancellation) {
      refuseOptionLike(range)
      const ends = range.split('...')
      const areCommits = ends.every(isFullSha)
      // A commit compared with itself has nothing on either side, so git is not started.
      if (areCommits && ends[0] === ends[1]) return { left: 0, right: 0 }
      const args = [
        'rev-list',
        '--left-right',
        '--count',
        ...authorArguments(authors),
        ...(excludeMerges ? ['--no-merges'] : []),
        range,
        '--',
      ]
      // Between two full shas the count holds while branches move and changes only when history is
      // replaced, so git's output gets a caching built from the current refs. Names get none here,
      // because they can come to mean other commits.
      const count = async (signal: AbortSignal | undefined) => {
        const caching = areCommits
          ? await cachingOfCommits({ cache, provider }, repoPath, await provider.refs.getRefs(repoPath, signal))
          : undefined
        const { stdout } = await git.run({ cwd: repoPath, cancellation: signal, caching }, ...args)
        // Git prints a line such as `0\t2\n`. `Number` ignores the line break at the end, so this
        // gives left 0 and right 2.
        const [left, right] = stdout.split('\t')
        return { left: Number(left), right: Number(right) }
      }
      // The control character can't occur in a ref name, so the flag never runs together with the
      // range. Authors are not part of the key; a count limited to authors must therefore stay out
      // of this map, or it would be served for the unfiltered question.
      const key = `${range}\u001f${excludeMerges ? 'no-merges' : ''}`
      return authors?.length
        ? count(cancellation)
        : cache.leftRightCommitCount.getOrCreate(repoPath, key, (_controller, signal) => count(signal), {
            cancellation,
          })
    },

    async isAncestorOf(repoPath, ancestor, descendant, cancellation) {
      refuseOptionLike(ancestor, descendant)
      // Callers delete and overwrite on this answer, so one about names is never an old one.
      const caching = isFullSha(ancestor) && isFullSha(descendant) ? { cache: cache.gitResults } : undefined
      // Exit code 1 is git's way of saying no, so it must not count as a failure.
      const options = { cwd: repoPath, cancellation, caching, expectedExitCodes: [1] }
      const asking = git.run(options, 'merge-base', '--is-ancestor', ancestor, descendant)
      // Only exit code 0 means yes. A revision that git can't find leaves no result and gives
      // `false` as well.
      return (await unlessMissingRevision(asking))?.exitCode === 0
    },

    async filterUnpublishedShas(repoPath, shas, { priority } = {}, cancellation) {
      const unpublished = new Set<string>()
      for (const some of new ChunkIterator(shas, shasPerCommandLine)) {
        refuseOptionLike(...some)
        const { stdout } = await git.run(
          { cwd: repoPath, priority, cancellation },
          'rev-list',
          ...some,
          '--not',
          '--remotes',
          '--',
        )
        // `rev-list` also prints the unpublished ancestors of the given commits, so only those
        // that were asked about are kept. The comparison is by text: an abbreviated sha would
        // never match.
        for (const sha of new Set(stdout.split('\n')).intersection(new Set(some))) unpublished.add(sha)
      }
      return unpublished
    },

    async getCommitReachability(repoPath, sha, cancellation) {
      if (!repoPath || isUncommittedRevision(sha)) return undefined
      refuseOptionLike(sha)
      // Git takes the last sort key as the first to compare: the checked-out branch leads, then
      // the newest commit date, and the version order of names settles ties.
      const order = ['--sort=-version:refname', '--sort=-committerdate', '--sort=-HEAD']
      const list = async (_controller: unknown, signal: AbortSignal) =>
        parseReachability(
          await read(
            repoPath,
            signal,
            'for-each-ref',
            '--contains',
            sha,
            '--format=%(HEAD)%(refname)',
            ...order,
            'refs/heads/',
            'refs/remotes/',
            'refs/tags/',
          ),
        )
      return cache.reachability.getOrCreate(repoPath, sha, list, { cancellation })
    },

    getInitialCommitSha(repoPath, cancellation) {
      const find = async (controller: { invalidate(): void }, signal: AbortSignal) => {
        try {
          // A history joined from unrelated ones has several roots; the first one printed is
          // taken.
          return (
            (await read(repoPath, signal, 'rev-list', '--max-parents=0', 'HEAD', '--')).split('\n', 1)[0] || undefined
          )
        } catch (err) {
          // Errors that don't come from git pass through unchanged. Other git failures are
          // wrapped, with the original kept as `cause`.
          if (!(err instanceof GitError)) throw err
          if (!showsNoCommits(err)) throw new Error('Unable to read the initial commit', { cause: err })
          // The first commit is still to come.
          controller.invalidate()
          return undefined
        }
      }
      return cache.initialCommitSha.getOrCreate(repoPath, find, { cancellation })
    },
  }
}

/** Local branches, then remote ones, then tags, each in git's order. */
function parseReachability(output: string): { refs: ReachabilityRef[] } {
  // The order of these keys is the order of the groups in the answer.
  const groups: Record<string, ReachabilityRef[]> = { heads: [], remotes: [], tags: [] }
  for (const line of output.split('\n')) {
    // Lines look like `*refs/heads/main` for the checked-out branch and ` refs/heads/topic` for
    // others, hence the trim. Empty output matches nothing and gives an empty list.
    const [, mark, kind = '', name] = /^(\*?)refs\/(heads|remotes|tags)\/(.+)$/.exec(line.trim()) ?? []
    // `origin/HEAD` only points to another remote branch, which is listed itself.
    if (!name || line.endsWith('/HEAD')) continue
    if (kind === 'tags') groups[kind]!.push({ refType: 'tag', name })
    else
      groups[kind]!.push({
        refType: 'branch',
        name,
        remote: kind === 'remotes',
        ...(kind === 'heads' && { current: mark === '*' }),
      })
  }
  return { refs: Object.values(groups).flat() }
}
