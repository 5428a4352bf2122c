/*
 * Reads history through `git log`, its reflog walk and `shortlog`, and turns the output into
 * commits, shas, dates, stats and contributors. For full commits, `logCommand` pairs a parser with
 * matching arguments, `readLog` streams the output through that parser, and `toGitCommit` builds
 * each record. The logs of a path and single commits go through `getLog`, so they share its checks
 * and its handling of an empty repository. Shas and dates can come from the context's caches.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isFullSha, isUncommittedRevision, missingRevision, stagedRevision } from '#common/git/revisions.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { logFileToChange, logRecordToFileset } from '#backend/git/parsers/log-commits.ts'
import type { LogFileItem } from '#backend/git/parsers/log-files.ts'
import {
  createLogParser,
  createLogParserWithChanges,
  createLogParserWithPatch,
  createLogParserWithStats,
  type LogParser,
  type LogRecord,
} from '#backend/git/parsers/log.ts'
import { parseRefLog, reflogParser, type GitReflog } from '#backend/git/parsers/reflog.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { _GitCommit, createCommitIdentity, type GitIdentityUser } from '#backend/git/records/commit.ts'
import type { GitCommitStats } from '#backend/git/records/fileset.ts'
import type { SubProviderContext } from '../context.ts'
import { unlessMissingRevision } from '../failed-reads.ts'
import { showsNoCommits } from './ancestry.ts'
import { parseContributorSummary } from './contributor.ts'
import { exclusionArguments, filterArguments, orderingArguments, renameArgument } from './log-arguments.ts'
import type { ActivityOptions, CommitsGitSubProvider, GitLog, LogOptions } from './types.ts'

type LogReads = Pick<
  CommitsGitSubProvider,
  | 'getLog'
  | 'getLogForPathCore'
  | 'getLogShas'
  | 'getCommit'
  | 'getCommitFiles'
  | 'getCommitDates'
  | 'getCommitStats'
  | 'getIncomingActivity'
  | 'getContributors'
>

/**
 * The keys name the fields of a parsed record and the values are git's placeholders. Times arrive
 * as text in seconds, which is why `toGitCommit` multiplies them by 1000.
 */
const commitFields = {
  sha: '%H',
  author: '%aN',
  authorEmail: '%aE',
  authorDate: '%at',
  committer: '%cN',
  committerEmail: '%cE',
  committerDate: '%ct',
  parents: '%P',
  message: '%B',
}

type CommitRecord = LogRecord<typeof commitFields> & { files?: LogFileItem[]; stats?: GitCommitStats }

/**
 * Each parser brings the arguments that produce the output it can read, so the two must be used
 * together.
 */
const commitParsers = {
  plain: createLogParser(commitFields),
  stats: createLogParserWithStats(commitFields),
  files: createLogParserWithChanges(commitFields),
  lines: createLogParserWithPatch(commitFields),
}
const shaParser = createLogParser({ sha: '%H' })
const datesParser = createLogParser({ authorDate: '%at', committerDate: '%ct' })
const statsParser = createLogParserWithStats({ sha: '%H' })
export const commitFilesParser = createLogParserWithChanges({ sha: '%H' })

const activityCommands = ['merge', 'pull']
/**
 * Entries of other commands take up room in the reflog too, so a limit of 5 reads 500 entries.
 */
const reflogEntriesPerItem = 100
/** How long records are built before other work gets its turn. */
const sliceMs = 10

const emptyLog = (repoPath: string): GitLog => ({ repoPath, commits: new Map(), count: 0, limit: 0, hasMore: false })

export function toGitCommit(
  record: CommitRecord,
  repoPath: string,
  pathspec: string | undefined,
  user: GitIdentityUser | undefined,
): _GitCommit {
  // Trimming first makes the summary the first line with text: '\nFix\n\nWhy' gives the summary
  // 'Fix' and the message 'Fix\n\nWhy'.
  const message = record.message.trim()
  const lineEnd = message.indexOf('\n')
  return new _GitCommit({
    repoPath,
    sha: record.sha,
    author: createCommitIdentity(record.author, record.authorEmail, Number(record.authorDate) * 1000, user),
    committer: createCommitIdentity(record.committer, record.committerEmail, Number(record.committerDate) * 1000, user),
    summary: lineEnd < 0 ? message : message.slice(0, lineEnd),
    message,
    parents: record.parents ? record.parents.split(' ') : [],
    fileset: logRecordToFileset(record, repoPath, pathspec),
    stats: record.stats ?? (record.files && statsOf(record.files)),
  })
}

/**
 * Used when a record has files but no stats of its own. A file without line counts adds 0 but is
 * still counted as a file.
 */
const statsOf = (files: readonly LogFileItem[]): GitCommitStats => ({
  files: files.length,
  additions: files.reduce((sum, { additions = 0 }) => sum + additions, 0),
  deletions: files.reduce((sum, { deletions = 0 }) => sum + deletions, 0),
})

export function createLogReads({ git, cache, provider }: SubProviderContext): LogReads {
  const reading = (repoPath: string, cancellation: AbortSignal | undefined) => ({
    cwd: repoPath,
    configs: logReadConfigs,
    cancellation,
  })

  // Chooses the parser and builds the arguments for it. A limit of 50 asks git for 51 commits,
  // while 0 stays 0 and leaves the limit out.
  function logCommand(rev: string | undefined, options: LogOptions, limit: number) {
    const { path, includeFiles, includeStats, until, cursor } = options
    // The order matters: a line range needs the patch parser even when files are wanted, and a
    // path needs the files. Stats asked for together with files are summed from those files later.
    const kind = path?.range ? 'lines' : includeFiles || path ? 'files' : includeStats ? 'stats' : 'plain'
    const parser: LogParser<CommitRecord> = commitParsers[kind]
    // One more than the limit shows whether there are more.
    const args = ['log', ...parser.arguments, ...filterArguments({ ...options, limit: limit && limit + 1 })]
    if (kind !== 'plain') args.push('-M', '--no-ext-diff')
    if (until) args.push(`--until="${until}"`)
    // The cursor is the number of commits that earlier pages have used up, as `readLog` returns
    // it.
    if (cursor) args.push(`--skip=${Number(cursor)}`)
    if (path?.filters?.length) args.push(`--diff-filter=${path.filters.join('')}`)
    // `-L` names the file itself, and git doesn't accept a pathspec beside it. `--follow`, in
    // contrast, needs the single pathspec that is added after '--'.
    if (path?.range) args.push(`-L${path.range.startLine},${path.range.endLine}:${path.pathspec}`)
    else if (path?.renames) args.push('--follow')
    args.push(...revisionArguments(rev, options), '--')
    if (path && !path.range) args.push(literalPathspec(path.pathspec))
    return { parser, args }
  }

  // Streams a log into a map by sha, in git's order. It pauses between batches so that a long
  // history doesn't hold up the event loop.
  async function readLog(
    repoPath: string,
    rev: string | undefined,
    options: LogOptions,
    signal: AbortSignal | undefined,
  ): Promise<GitLog> {
    const limit = options.limit ?? 0
    const { parser, args } = logCommand(rev, options, limit)
    const user = await provider.config.getCurrentUser(repoPath)
    const commits = new Map<string, _GitCommit>()
    let hasMore = false
    let sliceEnd = performance.now() + sliceMs
    // Into a pipe git writes each commit by itself, unless told otherwise.
    const output = git.stream(
      { ...reading(repoPath, signal), priority: options.priority, env: { GIT_FLUSH: '0' } },
      ...args,
    )
    for await (const records of parser.parseAsyncBatched(output)) {
      for (const record of records) {
        // The extra commit beyond the limit only proves that there are more. It is not stored, so
        // the next page starts with it.
        if (limit > 0 && commits.size === limit) hasMore = true
        else commits.set(record.sha, toGitCommit(record, repoPath, options.path?.pathspec, user))
      }
      // The time is checked after a whole batch, so one large batch can run past the slice.
      if (performance.now() < sliceEnd) continue
      await nextTurn()
      // The new slice starts after the wait, so time spent on other work doesn't count against it.
      sliceEnd = performance.now() + sliceMs
    }
    // The next cursor adds this count to the old one: after a cursor of '100' and 50 commits it is
    // '150'.
    const count = commits.size
    return {
      repoPath,
      commits,
      count,
      limit,
      hasMore,
      ...(hasMore && { cursor: String(Number(options.cursor ?? 0) + count) }),
    }
  }

  /** A file that a commit deleted is known only to that commit's parent. */
  async function findTracked(repoPath: string, path: string, ref: string | undefined) {
    if (ref === missingRevision) return undefined
    // Looks without a revision first, then in `ref`, then in its parent. The first hit ends the
    // search, so the usual case costs one lookup.
    for (const rev of ref && !isUncommittedRevision(ref) ? [undefined, ref, `${ref}^`] : [undefined]) {
      if (await provider.revision.exists(repoPath, path, rev)) return { path }
    }
    return undefined
  }

  // Makes the function that loads the next page. It skips the `total` entries already read, not
  // the `count` of records kept, since the parser can read entries that it doesn't return.
  function getReflogMoreFn(before: GitReflog, options: ActivityOptions): GitReflog['more'] {
    return async (count = 0) => {
      const page = await reads.getIncomingActivity(before.repoPath, { ...options, limit: count, skip: before.total })
      // Without a further page the earlier records stay and the chain ends.
      if (!page) return { ...before, hasMore: false, more: undefined }
      const joined = {
        ...page,
        records: [...before.records, ...page.records],
        count: before.count + page.count,
        total: before.total + page.total,
        limit: before.limit + count,
      }
      // The next function closes over the joined log, so each call goes on from the end of all
      // pages so far.
      return { ...joined, more: page.hasMore ? getReflogMoreFn(joined, options) : undefined }
    }
  }

  // The methods call each other through this constant and not through `this`, so they still work
  // after being spread into another object.
  const reads: LogReads = {
    async getLog(repoPath, rev, options = {}, signal) {
      refuseOptionLike(rev)
      // A repository without commits gives an empty log. Other failures are passed on.
      return readLog(repoPath, rev, options, signal).catch((err: unknown) => {
        if (showsNoCommits(err)) return emptyLog(repoPath)
        throw err
      })
    },

    async getLogForPathCore(repoPath, path, ref, { filters, range, renames, ...options } = {}, signal) {
      const tracked = await findTracked(repoPath, getRelativePath(path, repoPath), ref)
      // The lookups above don't receive the signal, so a cancellation during them is noticed here,
      // before the log starts.
      throwIfCancelled(signal)
      if (tracked)
        return reads.getLog(
          repoPath,
          ref,
          { ...options, path: { pathspec: tracked.path, filters, range, renames } },
          signal,
        )
      Logger.log('debug', undefined, `Skipping the log of '${path}', which is not tracked`)
      return emptyLog(repoPath)
    },

    async getLogShas(repoPath, ref, options = {}, signal) {
      refuseOptionLike(ref)
      const { limit = 0, ordering, similarityThreshold } = options
      const { merges = true, since, reverse, all, authors, pathOrUri, excluding } = options
      const args = ['log', ...shaParser.arguments, ...filterArguments(options), ...(reverse ? ['--reverse'] : [])]
      // Rename detection is asked for only with a path, which is also why the threshold can be
      // left out of the cache key.
      if (pathOrUri) args.push(renameArgument(similarityThreshold))
      args.push(
        ...revisionArguments(ref, options),
        '--',
        ...(pathOrUri ? [literalPathspec(getRelativePath(pathOrUri, repoPath))] : []),
      )
      // The signal is a parameter because a cached read runs under the signal that the cache hands
      // it, while an uncached one runs under the caller's own.
      const read = async (cancellation: AbortSignal | undefined) =>
        Array.from(shaParser.parse((await git.run(reading(repoPath, cancellation), ...args)).stdout), ({ sha }) => sha)

      // For 'main' with a limit of 20 and nothing else the key is 'main::20:true:'. An option that
      // changes the result must be part of this key or turn caching off below.
      const key = [
        ref,
        ordering,
        limit,
        merges,
        since,
        ...(excluding ? [exclusionArguments(excluding).join(' ')] : []),
      ].join(':')
      // These four options are not in the key, so a read that uses one of them must go past the
      // cache.
      const isCached = !pathOrUri && !authors?.length && !reverse && !all
      const shas = isCached
        ? cache.logShas.getOrCreate(repoPath, key, (_controller, shared) => read(shared), { cancellation: signal })
        : read(signal)
      return shas
    },

    async getCommit(repoPath, rev, signal) {
      // Uncommitted changes have no commit to read.
      if (isUncommittedRevision(rev)) return undefined
      // The first parent is what a merge's files are measured against.
      const log = await unlessMissingRevision(
        reads.getLog(repoPath, `${rev}^!`, { limit: 1, includeFiles: true, merges: 'first-parent' }, signal),
      )
      // The map holds at most one commit here, and an empty one gives undefined.
      return log?.commits.values().next().value
    },

    // Reads only the files of one commit. `-m` with `--first-parent` makes a merge show its
    // changes against its first parent, where git would otherwise list none by default.
    async getCommitFiles(repoPath, sha, signal) {
      refuseOptionLike(sha)
      const { stdout } = await git.run(
        reading(repoPath, signal),
        'log',
        ...commitFilesParser.arguments,
        '-M',
        '-m',
        '--first-parent',
        '-n1',
        sha === stagedRevision ? undefined : sha,
        '--',
      )
      const [record] = commitFilesParser.parse(stdout)
      // No record means no files, so the caller gets an empty list.
      return record?.files.map((file) => logFileToChange(file, repoPath)) ?? []
    },

    async getCommitDates(repoPath, ref, signal) {
      refuseOptionLike(ref)
      // A full sha always names the same commit, so its dates are kept five times as long as those
      // of a name that can move.
      const caching = { cache: cache.gitResults, options: { accessTTL: isFullSha(ref) ? 300_000 : 60_000 } }
      const { stdout } = await git.run(
        { ...reading(repoPath, signal), errors: 'ignore', caching },
        'log',
        '-1',
        ...datesParser.arguments,
        ref,
        '--',
      )
      const [record] = datesParser.parse(stdout)
      // '1700000000' becomes 1700000000000 milliseconds. A missing record gives NaN, which the
      // check below turns into undefined.
      const [authored, committed] = [record?.authorDate, record?.committerDate].map(
        (seconds) => Number.parseInt(seconds ?? '', 10) * 1000,
      )
      if (!Number.isFinite(authored) || !Number.isFinite(committed)) return undefined
      return { authorDate: new Date(authored!), committerDate: new Date(committed!) }
    },

    async getCommitStats(repoPath, shas, signal) {
      // The shas go in through stdin, so a long list can't exceed the length of a command line.
      // `--no-walk` keeps git from going on to their ancestors.
      const { stdout } = await git.run(
        { ...reading(repoPath, signal), stdin: shas.map((sha) => `${sha}\n`).join('') },
        'log',
        ...statsParser.arguments,
        '--no-ext-diff',
        '-m',
        '--first-parent',
        '--no-walk',
        '--stdin',
        '--',
      )
      // A sha for which git printed no record has no entry in the map.
      return new Map(Array.from(statsParser.parse(stdout), ({ sha, stats }) => [sha, stats]))
    },

    async getIncomingActivity(repoPath, options = {}, signal) {
      const { ordering, all, limit = 0, skip } = options
      // A limit of 0 gives 0 entries, which leaves out `-n` and reads the whole reflog.
      const entries = limit * reflogEntriesPerItem
      const args = [
        'log',
        '--walk-reflogs',
        ...reflogParser.arguments,
        '--date=iso8601',
        ...orderingArguments(ordering),
      ]
      args.push(...(all ? ['--all'] : []), ...(entries ? [`-n${entries}`] : []), ...(skip ? [`--skip=${skip}`] : []))
      const { stdout } = await git.run({ ...reading(repoPath, signal), priority: 'background' }, ...args)
      const maxEntries = entries * reflogEntriesPerItem
      const reflog = parseRefLog(reflogParser, stdout, repoPath, activityCommands, entries, maxEntries)
      // Git cut the reflog at `entries`, long before the parser's own limit of entries.
      if (!reflog || !(reflog.hasMore || (entries > 0 && reflog.total >= entries))) return reflog
      // With a limit of 2, git stops at 200 entries. A total of 200 therefore counts as having
      // more, even if the reflog ends exactly there, and the next page may then be empty.
      return { ...reflog, hasMore: true, more: getReflogMoreFn(reflog, options) }
    },

    // The default matters: without a revision and without a terminal, `shortlog` would read a log
    // from stdin.
    async getContributors(repoPath, rev = 'HEAD', signal) {
      refuseOptionLike(rev)
      const [{ stdout }, user] = await Promise.all([
        git.run(reading(repoPath, signal), 'shortlog', '-sne', rev, '--'),
        provider.config.getCurrentUser(repoPath),
      ])
      return parseContributorSummary(stdout, repoPath, user).contributors
    },
  }
  return reads
}

/** Exclusions alone would leave git without a starting point. */
function revisionArguments(rev: string | undefined, { excluding }: Pick<LogOptions, 'excluding'>): string[] {
  const exclusions = exclusionArguments(excluding)
  // No `rev` and an excluded 'main' give ['HEAD', '^main']. With neither, nothing is added and git
  // chooses its own start, which leaves room for `--all`.
  const start = rev && !isUncommittedRevision(rev) ? rev : exclusions.length > 0 ? 'HEAD' : undefined
  return [...(start ? [start] : []), ...exclusions]
}
