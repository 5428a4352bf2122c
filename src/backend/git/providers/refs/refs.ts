/*
 * Reads a repository's refs through git and keeps the answers. The full list from one
 * `for-each-ref` is the base: `getRefs` holds it in the shared cache, `getRefTips` projects it,
 * and `validateReference` passes it on to choose how long an answer about a full sha is kept.
 * Questions about single names go through `verify`, which turns a revision that does not exist
 * into an ordinary answer, while other failures are raised. `getReference` validates first and
 * then asks the provider's branches and tags for what the name is. Methods that write refs are
 * mixed in from `createRefWrites`.
 */
import { isDeepStrictEqual } from 'node:util'
import { isFullSha, isSha, isUncommittedRevision, missingRevision } from '#common/git/revisions.ts'
import { startStopwatch } from '#backend/foundation/logging/stopwatch.ts'
import { createLogParser } from '#backend/git/parsers/log.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { logReadConfigs, refReadConfigs } from '#backend/git/process/read-configs.ts'
import { GitError } from '#backend/git/process/errors.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix, remotesPrefix, replacePrefix, shortRefName, tagsPrefix } from '#backend/git/records/ref-names.ts'
import type { GitRefTip, RefRecord } from '#backend/git/records/ref-record.ts'
import { createReference } from '#backend/git/records/reference.ts'
import type { SubProviderContext } from '../context.ts'
import { isMissingRevision, unlessMissingRevision } from '../failed-reads.ts'
import { cachingOfCommits } from './commit-answers.ts'
import { createRefParser, tipOf } from './ref-list.ts'
import { createRefWrites } from './ref-writes.ts'
import type { RefsGitSubProvider } from './types.ts'

/** How long after its last use an answer is kept: about commits, and about what a name means. */
export const commitAnswerTtlMs = 300_000
/**
 * Shorter than for commits, because a name can come to mean another commit while a sha can't.
 */
const nameAnswerTtlMs = 60_000

/** Not the counts against upstreams: they cost a walk for each branch, and most readers of refs don't need them. */
const refFields = {
  name: '%(refname)',
  objectname: '%(objectname)',
  peeledObjectname: '%(*objectname)',
  symref: '%(symref)',
  committerDate: '%(committerdate:unix)',
  upstream: '%(upstream)',
  upstreamRemote: '%(upstream:remotename)',
  upstreamMerge: '%(upstream:remoteref)',
  push: '%(push)',
}

/**
 * Passed as patterns to both readers below, so that the fallback lists the same refs as the normal
 * read. Anything outside them, such as the stash, is not listed.
 */
const listedPrefixes = [headsPrefix, remotesPrefix, tagsPrefix, replacePrefix]

/**
 * The keys are the kinds that `include` takes and the folder names that `projectRefTips` cuts out
 * of a full ref name, so the three have to agree. Replacements have no key and thus are no tips.
 */
const tipTypes = { heads: 'branch', remotes: 'remote', tags: 'tag' } as const
/**
 * `%gs` is the subject of the reflog entry, such as what a checkout or reset noted, and not that
 * of the commit.
 */
const reflogEntryParser = createLogParser({ sha: '%H', subject: '%gs' })

/**
 * The methods reach one another through the constant `refs` and not through `this`, so they keep
 * working when taken off the object. `readDamagedRefs` uses it too, which is possible because it
 * runs only after `refs` is set.
 */
export function createRefsSubProvider(context: SubProviderContext): RefsGitSubProvider {
  const { git, cache, provider } = context
  const cached = (accessTTL: number, force?: boolean) => ({ cache: cache.gitResults, options: { accessTTL }, force })

  /** One ref whose object is lost would hide all others. It is listed without a date. */
  async function readDamagedRefs(
    cwd: string,
    fields: typeof refFields & { worktreePath: string },
    cancellation: AbortSignal,
  ) {
    const options = { cwd, configs: refReadConfigs, cancellation }
    // These two fields make git open the object behind a ref, which is what failed. Without them
    // the refs can be listed, and both values are filled in below.
    const parser = createRefParser<RefRecord>({ ...fields, peeledObjectname: '', committerDate: '' })
    const records = parser.parse(
      (await git.run(options, 'for-each-ref', ...parser.arguments, ...listedPrefixes)).stdout,
    )
    const peeled = await refs.resolveCommits(
      cwd,
      records.map(({ name }) => name),
      cancellation,
    )
    // Lost objects have no commit here and are left out, as one unknown sha would make the whole
    // `log` fail.
    const stdin = peeled
      .filter(Boolean)
      .map((sha) => `${sha}\n`)
      .join('')
    // `--no-walk` prints just the given commits without their ancestors. Their order is of no
    // matter, since the dates are looked up by sha.
    const { stdout } = await git.run({ ...options, stdin }, 'log', '--no-walk=unsorted', '--stdin', '--format=%H %ct')
    const dates = new Map(stdout.split('\n').map((line) => line.split(' ') as [string, string]))
    return records.map((record, index) => {
      const commit = peeled[index] ?? ''
      // Mirrors what git's own fields give. A branch at commit A resolves to A, so it has no
      // peeled name but a date. An annotated tag T on A resolves to A, which differs from T, so A
      // is its peeled name and the date is empty. A lost object resolves to nothing and has
      // neither.
      const isCommit = commit === record.objectname
      return {
        ...record,
        peeledObjectname: isCommit ? '' : commit,
        committerDate: (isCommit && dates.get(commit)) || '',
      }
    })
  }

  async function readRefs(cwd: string, cancellation: AbortSignal): Promise<RefRecord[]> {
    using stopwatch = startStopwatch(`Git.getRefs(${cwd})`)
    // Git fails on a field that it doesn't know, so one without support for this gets an empty
    // text in its place.
    const worktreePath = (await git.supports('git:for-each-ref:worktreePath')) ? '%(worktreepath)' : ''
    const parser = createRefParser<RefRecord>({ ...refFields, worktreePath })
    const args = ['for-each-ref', ...parser.arguments, ...listedPrefixes]
    const output = git.run({ cwd, configs: refReadConfigs, cancellation }, ...args)
    // The failure handler is the second argument and not a `catch` after it, so an error thrown
    // while parsing is raised and does not set off the second read.
    const records = await output.then(
      ({ stdout }) => parser.parse(stdout),
      (err: unknown) => {
        // Every other failure, cancellation included, goes to the caller.
        if (!(err instanceof GitError && /missing object/.test(err.message))) throw err
        return readDamagedRefs(cwd, { ...refFields, worktreePath }, cancellation)
      },
    )
    stopwatch?.stop({ suffix: ` parsed ${records.length} ref records` })
    return records
  }

  /** A revision that does not exist is an answer without output. */
  async function verify(options: GitRunOptions, flags: string[], revision: string) {
    // No ref begins with a dash.
    if (revision.startsWith('-')) return { stdout: '', exitCode: 1 }
    // Keeps a revision from being read as a flag where git offers this. The check for a dash above
    // holds for each version.
    const endOfOptions = (await git.supports('git:rev-parse:end-of-options')) ? '--end-of-options' : undefined
    const args = ['rev-parse', '--verify', '--quiet', ...flags, endOfOptions, revision]
    // `options` comes last so that a caller can replace the expected exit codes, as
    // `validateReference` does for shas.
    return git.run({ expectedExitCodes: [1], ...options }, ...args).catch((err: unknown) => {
      // Git says nothing when a reflog is too short.
      const isSilent = err instanceof GitError && typeof err.exitCode === 'number' && !err.stderr
      // The exit code has to be a number for silence to count, so a process that ended without one
      // is still a failure.
      if (!isSilent && !isMissingRevision(err)) throw err
      return { stdout: '', exitCode: (err as GitError).exitCode }
    })
  }

  const refs: RefsGitSubProvider = {
    ...createRefWrites(context),

    async getRefs(repoPath, signal, { force } = {}) {
      if (!repoPath) return []
      // Has to be taken before the eviction, which would leave nothing to compare the new list
      // with.
      const held = force ? cache.refs.peek(cache.getCommonPath(repoPath)) : undefined
      if (force) for (const entry of ['refs', 'refTips'] as const) cache.evictShared(entry, repoPath)
      const list = await cache.getRefs(repoPath, (path, _, readSignal) => readRefs(path, readSignal), signal)
      // Counts and merge bases follow from where the refs point. They survive a forced read that
      // finds an equal list, and are dropped if the list differs or none was held to compare with.
      if (force && !(typeof held === 'object' && isDeepStrictEqual(held.value, list))) {
        for (const entry of ['leftRightCommitCount', 'mergeBase'] as const) cache.evictShared(entry, repoPath)
      }
      return list
    },

    async getRefTips(repoPath, { include } = {}, signal) {
      if (!repoPath) return []
      // All tips are cached together and filtered for each caller, so one entry serves every
      // `include`. The read uses the signal that the cache provides and not the caller's own.
      const tips = await cache.getRefTips(
        repoPath,
        async (path, controller, readSignal) => {
          const list = await refs.getRefs(path, readSignal)
          // An empty list is not kept, so the next call looks again.
          if (list.length === 0) controller.invalidate()
          return projectRefTips(list)
        },
        signal,
      )
      // Without `include` the set is empty and all tips are returned; an empty `include` returns
      // none. Duplicates collapse, so 3 means that all kinds were named.
      const types = new Set(include?.map((kind) => tipTypes[kind]))
      return !include || types.size === 3 ? tips : tips.filter(({ type }) => types.has(type))
    },

    async getMergeBase(cwd, ref1, ref2, { forkPoint, force, priority } = {}, cancellation) {
      refuseOptionLike(ref1, ref2)
      // Git ends with 1 if the two have no common ancestor. Its output is empty then, which
      // becomes `undefined` in the last line, as does a revision that git doesn't know.
      const options = { cwd, priority, cancellation, expectedExitCodes: [1], caching: cached(commitAnswerTtlMs, force) }
      const asking = git.run(options, 'merge-base', forkPoint ? '--fork-point' : undefined, ref1, ref2)
      return (await unlessMissingRevision(asking))?.stdout.split('\n', 1)[0] || undefined
    },

    async getReflogEntries(cwd, ref, { grep, priority } = {}, cancellation) {
      refuseOptionLike(ref)
      // The flag fixes the pattern's syntax, which the user's git configuration could otherwise
      // change. An empty `grep` still counts as a filter.
      const filter = grep === undefined ? [] : ['--basic-regexp', `--grep-reflog=${grep}`]
      // The closing `--` makes git take `ref` for a revision even if a file has the same name.
      const args = ['reflog', 'show', ...reflogEntryParser.arguments, ...filter, ref, '--']
      const { stdout } = await git.run({ cwd, configs: logReadConfigs, priority, cancellation }, ...args)
      return Array.from(reflogEntryParser.parse(stdout), ({ sha, subject }) => ({ sha, message: subject }))
    },

    async getReference(path, ref, { force } = {}, signal) {
      if (ref === missingRevision || !(await refs.validateReference(path, ref, { force }, signal))) return undefined
      const repoPath = normalizePath(path)
      // Neither `HEAD` nor a sha is looked up among branches and tags, so the reference carries no
      // more than the ref itself.
      if (ref === 'HEAD' || isSha(ref)) return createReference(ref, repoPath)
      // Branches are asked before tags, so a branch wins over a tag of the same name. What is
      // neither, such as `main~1`, exists all the same and gets a plain reference.
      const branch = await provider.branches.getBranch(repoPath, ref, { force }, signal)
      if (branch) {
        const { id, name, remote, sha, upstream } = branch
        return createReference(branch.ref, repoPath, { refType: 'branch', id, name, remote, sha, upstream })
      }
      const tag = await provider.tags.getTag(repoPath, ref, signal)
      if (!tag) return createReference(ref, repoPath)
      return createReference(tag.ref, repoPath, { refType: 'tag', id: tag.id, name: tag.name, sha: tag.sha })
    },

    getSymbolicReferenceName: async (...args) => (await refs.getSymbolicReferenceNameOrMissing(...args)).name,

    async getSymbolicReferenceNameOrMissing(cwd, ref, { priority } = {}, cancellation) {
      const options = { cwd, priority, cancellation, caching: cached(nameAnswerTtlMs) }
      const { stdout, exitCode } = await verify(options, ['--symbolic-full-name', '--abbrev-ref'], ref)
      // A sha ends with 0 and prints nothing: no name, but not missing. An unknown name ends with
      // 1: no name, and missing.
      return { name: (exitCode === 0 && stdout.trim()) || undefined, missing: exitCode === 1 }
    },

    isValidReference: async (repoPath, ref, signal) => !!(await refs.validateReference(repoPath, ref, {}, signal)),

    async validateReference(cwd, ref, { relativePath, force } = {}, cancellation) {
      if (!ref) return undefined
      // These stand for states that git has no object for, so they are valid as they are and no
      // process is started.
      if (ref === missingRevision || isUncommittedRevision(ref)) return ref
      // Only a full sha asked for as a commit gets the caching drawn from the ref list. Names,
      // short shas, files and forced questions are kept for the shorter time.
      const caching =
        isFullSha(ref) && !relativePath && !force
          ? await cachingOfCommits(context, cwd, await refs.getRefs(cwd, cancellation))
          : cached(nameAnswerTtlMs, force)
      // For `v1` this asks for `v1^{commit}`, which peels a tag and refuses anything that isn't a
      // commit. With the path `src/b` it asks for `v1:./src/b`, where `./` counts from `cwd` and
      // not from the repository's root.
      const revision = relativePath ? `${ref}:./${relativePath}` : `${ref}^{commit}`
      // A commit can arrive without any ref changing, so that it is missing is not worth keeping.
      const expectedExitCodes = isSha(ref) ? [] : [1]
      // For a sha, exit code 1 is raised as an error, and `verify` makes the same kind of answer
      // from it, so both cases can be read alike here.
      const { stdout, exitCode } = await verify({ cwd, cancellation, caching, expectedExitCodes }, [], revision)
      return (exitCode === 0 && stdout.trim()) || undefined
    },

    async resolveCommits(cwd, revisions, cancellation) {
      // Each line is a question of its own, and no revision holds a line's end.
      const stdin = revisions.map((revision) => (revision.includes('\n') ? '\n' : `${revision}^{commit}\n`)).join('')
      // Git answers line by line in the order of the questions. For `main` and `nope` the output
      // is a sha and then a line ending in `missing`; the latter is no full sha and becomes
      // `undefined`. A revision with a line break is sent as an empty line, which keeps the later
      // answers in their places.
      const { stdout } = await git.run({ cwd, cancellation, stdin }, 'cat-file', '--batch-check=%(objectname)')
      const answers = stdout.split('\n')
      return revisions.map((_, index) => (isFullSha(answers[index] ?? '') ? answers[index] : undefined))
    },
  }
  return refs
}

/** Without a remote's `HEAD`, which only names another tip. */
function projectRefTips(records: readonly RefRecord[]): GitRefTip[] {
  using stopwatch = startStopwatch('Git.getRefTips')
  // `refs/remotes/origin/HEAD` points to another ref and is dropped for its `symref`;
  // `refs/replace/…` doesn't match the expression. Each record thus gives one tip or none, in the
  // order of the list.
  const tips = records.flatMap((record) => {
    const kind = /^refs\/(heads|remotes|tags)\//.exec(record.name)?.[1] as keyof typeof tipTypes | undefined
    if (!kind || record.symref) return []
    return { type: tipTypes[kind], name: shortRefName(record.name), fullName: record.name, sha: tipOf(record) }
  })
  stopwatch?.stop({ suffix: ` projected ${tips.length} ref tips` })
  return tips
}
