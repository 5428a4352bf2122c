/*
 * Answers git patch ids, which stand for the content of a change, for lists or ranges of commits
 * and for the diff between two revisions. A request for commits is first resolved to shas, then
 * looked up in the cache, and what is missing goes as patch text from `diff-tree` into `patch-id`.
 * Both kinds of request build the patch with the same plain arguments, so a commit's id can be
 * compared with that of a diff. Results for commits are cached per repository, sha and options;
 * those for diffs are computed anew.
 */
import { hash } from 'node:crypto'
import { resolve } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { diffReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import type { CommitsGitSubProvider, PatchIdOptions } from './types.ts'

type PatchIdReads = Pick<CommitsGitSubProvider, 'getCommitPatchIds' | 'getDiffPatchId' | 'getShallowBoundary'>

/**
 * Bounds how much patch text one run holds in memory: 450 missing commits take three runs, of 200,
 * 200 and 50.
 */
const commitsPerRun = 200

/** With these, a change gives the same patch whatever the person has configured. Full ids tell binary files apart. */
export const plainPatchArguments = [
  'diff-tree',
  '-r',
  '-p',
  '-U3',
  '--full-index',
  '--no-renames',
  '--no-ext-diff',
  '--no-textconv',
  '--no-color',
]
/**
 * GIT_DIFF_OPTS can change the number of context lines, and with it the patch, so it is unset for
 * these runs.
 */
export const plainPatchOptions = { configs: diffReadConfigs, env: { GIT_DIFF_OPTS: undefined } }

/**
 * Refuses what `rev-list --stdin` would not read as one plain revision: an option, an exclusion
 * (`^a`), a range (`a..b`), or a line break that would make two entries of one.
 */
const isPlainRevision = (rev: string): boolean => rev !== '' && !/^[-^]|\.\.|\n/.test(rev)

export function createPatchIdReads({ git, cache }: SubProviderContext): PatchIdReads {
  const running = (repoPath: string, cancellation: AbortSignal | undefined) => ({
    ...plainPatchOptions,
    cwd: repoPath,
    cancellation,
  })
  const canCompute = async ({ verbatim }: PatchIdOptions) => !verbatim || (await git.supports('git:patch-id:verbatim'))
  const pathspecs = ({ paths = [] }: PatchIdOptions) => ['--', ...paths.map(literalPathspec)]

  async function resolvePatchIdCommitShas(
    repoPath: string,
    commits: readonly string[] | string,
    options: PatchIdOptions & { limit?: number },
    signal: AbortSignal | undefined,
  ) {
    const { limit = Infinity } = options
    let output: string
    if (typeof commits === 'string') {
      if (!commits.includes('..') || commits.startsWith('-')) return undefined
      // Asks for one more than the limit, so that "too many" can be told from "exactly as many":
      // for a limit of 50, a 51st sha makes the answer undefined.
      const maxCount = options.limit === undefined ? undefined : `--max-count=${limit + 1}`
      output = (
        await git.run(
          running(repoPath, signal),
          'rev-list',
          '--no-merges',
          '--full-history',
          maxCount,
          commits,
          ...pathspecs(options),
        )
      ).stdout
    } else if (!commits.every(isPlainRevision)) return undefined
    else if (commits.every(isFullSha)) output = commits.join('\n').toLowerCase()
    else {
      // The closing `--` ends the revisions, so that none of them is taken for a path.
      // `--no-walk=unsorted` below keeps the given order and does not go on to the parents.
      const stdin = `${commits.join('\n')}\n--\n`
      output = (
        await git.run(
          { ...running(repoPath, signal), stdin },
          'rev-list',
          '--no-merges',
          '--no-walk=unsorted',
          '--stdin',
        )
      ).stdout
    }
    // Names of the same commit, such as a branch and its sha, collapse into one entry here, so the
    // limit counts distinct commits.
    const shas = [...new Set(output.split('\n').filter(Boolean))]
    return shas.length > limit ? undefined : shas
  }

  /** Computes the patch id of each commit; a diff between two revisions is answered under a sha of zeros. */
  async function computePatchIds(
    repoPath: string,
    patch: Buffer,
    { verbatim }: PatchIdOptions,
    signal: AbortSignal | undefined,
  ) {
    const ids = new Map<string, string>()
    if (patch.length === 0) return ids
    const { stdout } = await git.run(
      { cwd: repoPath, stdin: patch, cancellation: signal },
      'patch-id',
      verbatim ? '--verbatim' : '--stable',
    )
    for (const line of stdout.split('\n')) {
      const [id, sha] = line.trim().split(' ')
      if (!id || !sha) continue
      // A second answer for a sha would silently replace the first in the map, and a wrong id
      // would then be cached.
      if (ids.has(sha)) throw new Error(`patch-id answered more than once for ${sha}`)
      ids.set(sha, id)
    }
    return ids
  }

  async function readCommitPatchIds(
    repoPath: string,
    shas: readonly string[],
    options: PatchIdOptions,
    signal: AbortSignal | undefined,
  ) {
    // The paths are sorted before hashing, so ['b', 'a'] and ['a', 'b'] share one cache entry.
    // Without paths the last part stays empty.
    const suffix = `:${options.verbatim ? 'verbatim' : 'stable'}:${options.paths?.length ? hash('sha1', options.paths.toSorted().join('\0')) : ''}`
    const ids = new Map<string, string>()
    const missing: string[] = []
    for (const sha of shas) {
      // The cache holds promises. No promise means that the commit was not computed yet; a promise
      // of undefined means that it was and has no id, so it is not computed again.
      const known = cache.patchIds.get(repoPath, sha + suffix)
      const id = await known
      if (id) ids.set(sha, id)
      if (!known) missing.push(sha)
    }
    if (missing.length === 0) return ids

    // A commit whose parent was not fetched looks as if it added every file.
    const boundary = await reads.getShallowBoundary(repoPath, signal)
    // Boundary commits are left out of the answer and are not cached either, so they can get an id
    // once their parents have been fetched.
    for (const some of new ChunkIterator(
      missing.filter((sha) => !boundary.has(sha)),
      commitsPerRun,
    )) {
      // The patch stays a buffer on its way to `patch-id`: decoding it as text could alter bytes
      // of files in other encodings, and so the id.
      const run = { ...running(repoPath, signal), stdin: `${some.join('\n')}\n`, encoding: 'buffer' } as const
      // Without `--root`, `diff-tree` prints nothing for a commit that has no parent.
      const { stdout } = await git.run(run, ...plainPatchArguments, '--root', '--stdin', ...pathspecs(options))
      const computed = await computePatchIds(repoPath, stdout, options, signal)
      // A Map counts as set-like by its keys, so this compares shas. It runs before anything of
      // this chunk is cached.
      if (!new Set(some).isSupersetOf(computed)) throw new Error('patch-id answered for a commit it was not given')
      // Goes over the commits asked for, not those answered, so that a commit with an empty patch
      // is remembered as having no id.
      for (const sha of some) cache.patchIds.set(repoPath, sha + suffix, Promise.resolve(computed.get(sha)))
      for (const [sha, id] of computed) ids.set(sha, id)
    }
    return ids
  }

  const reads: PatchIdReads = {
    async getCommitPatchIds(repoPath, commits, options = {}, signal) {
      if (!(await canCompute(options))) return undefined
      const shas = await resolvePatchIdCommitShas(repoPath, commits, options, signal)
      return shas && readCommitPatchIds(repoPath, shas, options, signal)
    },

    async getDiffPatchId(repoPath, from, to, options = {}, signal) {
      if ([from, to].some((rev) => !rev || rev.startsWith('-')) || !(await canCompute(options))) return undefined
      const run = { ...running(repoPath, signal), encoding: 'buffer' } as const
      const { stdout } = await git.run(run, ...plainPatchArguments, from, to, ...pathspecs(options))
      // There is one diff, so at most one entry, whose zero sha is of no interest. Two equal
      // revisions give an empty patch and so undefined.
      return (await computePatchIds(repoPath, stdout, options, signal)).values().next().value
    },

    async getShallowBoundary(repoPath, signal) {
      // Git is asked for the path because a linked worktree keeps this file in the main
      // repository's folder. The answer can be relative to the working directory, hence the
      // `resolve` below.
      const file = (
        await git.run({ cwd: repoPath, cancellation: signal }, 'rev-parse', '--git-path', 'shallow')
      ).stdout.trim()
      const text = file && (await unlessMissing(readOutsideText(resolve(repoPath, file))))
      // The file read above takes no signal, so a cancellation during it is noticed here.
      throwIfCancelled(signal)
      // A repository that is not shallow has no such file, which gives the empty set.
      return new Set(text?.split(/\s+/).filter(Boolean))
    },
  }
  return reads
}
