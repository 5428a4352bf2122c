/*
 * Reads the latest commits of a branch and its upstream, leaves out what a base commit already
 * reaches, and merges the rest into one list. `log` hands over to `readScopedBranchLog`, which
 * must settle the tip, the base and the upstream before it can read either history. The merged
 * commits are ordered, cut to the limit, and only then given their change counts, if those were
 * asked for. The counts stay in a cache that all calls on one `createBranchLog` result share.
 */
import { LruCache } from '#common/collections/lru-cache.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { CommitStats, LogEntry, LogRequest, LogScope } from '#common/git/branch-log.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { readInTime, withinBudget } from '../facade/read-budget.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { readMergeBase } from '../summaries/merge-base.ts'
import type { GitServiceParts } from './parts.ts'

const defaultMaxCount = 100
const statsLimit = 200
const statsWorkers = 4
/**
 * At most 200 commits get counts, so a call makes up to 8 chunks of 25, of which 4 run at once.
 */
const statsPerRun = 25
const maxHeldStats = 50_000

/** Lets a revision through that is neither an option nor a range. */
const safeRevision = (text: string | null | undefined): string | undefined =>
  text && !/^[-^]|\.\.|[\s\0]/.test(text) ? text : undefined

type Ordered = Pick<_GitCommit, 'sha' | 'parents' | 'committedDate'>

/** Children before their parents, and the newest first among the commits that are free to come next. */
export function orderCommitsTopologically<Commit extends Ordered>(commits: ReadonlyMap<string, Commit>): Commit[] {
  const newestFirst = (a: Commit, b: Commit) => b.committedDate.getTime() - a.committedDate.getTime()
  // Holds how many children of each commit are still to be listed. Parents outside the given map
  // are counted too, hence the `has` check before a parent becomes free.
  const children = new Map<string, number>()
  for (const { parents } of commits.values())
    for (const parent of parents) children.set(parent, (children.get(parent) ?? 0) + 1)

  const ordered = new Set<Commit>()
  const free = [...commits.values()].filter(({ sha }) => !children.has(sha))
  while (free.length > 0) {
    // Sorted anew for each pick, since freed parents are pushed at the end. Take a merge A of B
    // (11:00) and C (10:00), which both stand on D: A frees B and C, B goes first and leaves D at
    // 1, C brings it to 0, so the order is A, B, C, D.
    const commit = free.sort(newestFirst).shift()!
    ordered.add(commit)
    for (const parent of commit.parents) {
      children.set(parent, children.get(parent)! - 1)
      if (children.get(parent) === 0 && commits.has(parent)) free.push(commits.get(parent)!)
    }
  }
  // The second list is empty unless parents form a loop. Commits in or below a loop never become
  // free, and are added by date so that none is lost.
  return [...ordered, ...[...commits.values()].filter((commit) => !ordered.has(commit)).sort(newestFirst)]
}

/** The commits that a branch and its upstream have on top of the base. */
export function createBranchLog({ lib }: Pick<GitServiceParts, 'lib'>) {
  /** The statistics by commit and parent, which mean the same change in every repository. */
  const heldStats = new LruCache<string, CommitStats>({ maxEntries: maxHeldStats })

  // Fills the cache, then answers from it. A commit whose counts could not be had maps to
  // undefined; nothing is stored for it, so a later call tries again.
  async function readCommitStats(repo: RepositoryHandle, commits: readonly _GitCommit[], ceilingMs?: number) {
    // At the edge of a shallow clone a commit has no parent until more is fetched.
    const keyOf = ({ sha, parents }: _GitCommit) => `${sha} ${parents[0]}`
    const shown = commits.slice(0, statsLimit)
    const missing = shown.filter((commit) => !heldStats.has(keyOf(commit)))
    // A commit that takes too long costs only its own chunk the counts.
    await mapSettledWithConcurrency([...new ChunkIterator(missing, statsPerRun)], statsWorkers, async (some) => {
      const shas = some.map(({ sha }) => sha)
      const counted = await withinBudget((signal) => repo.commits.getCommitStats(shas, signal), ceilingMs)
      for (const commit of some) if (counted?.has(commit.sha)) heldStats.set(keyOf(commit), counted.get(commit.sha)!)
    })
    return new Map(shown.map((commit) => [commit.sha, heldStats.get(keyOf(commit))]))
  }

  async function readScopedBranchLog(
    repo: RepositoryHandle,
    scope: LogScope,
    limit: number,
    { includeStats, scopeTimeoutMs }: { includeStats?: boolean; scopeTimeoutMs?: number },
  ): Promise<LogEntry[]> {
    const step = <Result>(what: string, read: (signal: AbortSignal) => Promise<Result>) =>
      readInTime(what, read, scopeTimeoutMs)

    const head = await step('the current branch', (signal) => repo.branches.getCurrentBranchReference(signal))
    // Without a current head the log is empty, even if the scope names a commit. A `headSha` that
    // looks like an option or a range is ignored in favour of the current head.
    const tip = head && (safeRevision(scope.headSha) ?? head.sha)
    if (!tip) return []

    // Runs only when the scope has no usable `baseSha`.
    const findBase = async () => (await readMergeBase(repo, safeRevision(scope.targetBranch), scopeTimeoutMs)).sha
    const [base, branch] = await Promise.all([
      safeRevision(scope.baseSha) ?? findBase(),
      scope.localOnly ? undefined : step('the upstream', (signal) => repo.branches.getBranch(undefined, {}, signal)),
    ])
    // Requires an explicit `false`: an upstream that is gone, or of which this isn't known, gets
    // no log.
    const upstream = branch?.upstream?.missing === false ? branch.upstream : undefined
    const upstreamRef = upstream && (upstream.local ? headsPrefix : remotesPrefix) + upstream.name

    // Without a base, the log goes back through the history until the limit ends it.
    const readLog = (ref: string) =>
      step('the commits', (signal) =>
        repo.commits.getLog(base ? `${base}..${ref}` : ref, { limit, ordering: 'date' }, signal),
      )
    // Only the upstream's log has a catch of its own. If the tips or the branch's own log fail,
    // the whole call fails.
    const [tips, ...logs] = await Promise.all([
      step('the branches', (signal) => repo.refs.getRefTips({}, signal)),
      readLog(tip),
      upstreamRef && readLog(upstreamRef).catch(goOnWithout("the upstream's commits")),
    ])
    // A commit found in both logs is kept once, as the branch's own log gave it.
    const merged = new Map<string, _GitCommit>()
    for (const log of logs) for (const [sha, commit] of log ? log.commits : []) merged.getOrInsert(sha, commit)
    // Each log may bring `limit` commits, so with 100 up to 200 are merged. The cut has to follow
    // the ordering, or it would drop commits by log and not by their place in the list.
    const commits = orderCommitsTopologically(merged).slice(0, limit)

    const stats = includeStats ? await readCommitStats(repo, commits, scopeTimeoutMs) : undefined
    const tipsBySha = Map.groupBy(tips, ({ sha }) => sha)
    return commits.map(({ sha, parents, summary, message, author, committedDate }) => ({
      hash: sha,
      parents: [...parents],
      subject: summary,
      message: message ?? summary,
      author: author.name,
      authorEmail: author.email ?? '',
      authoredAt: author.date.toISOString(),
      committedAt: committedDate.toISOString(),
      isHead: sha === head.sha,
      refTypes: tipsBySha.get(sha)?.map(({ name, type }) => ({ name, type })) ?? [],
      ...(stats?.get(sha) && { stats: stats.get(sha) }),
    }))
  }

  return {
    log: repositoryOperation(
      lib,
      async (repo, { maxCount = defaultMaxCount, scope = {}, includeStats }: LogRequest = {}) =>
        maxCount > 0 ? readScopedBranchLog(repo, scope, maxCount, { includeStats }) : [],
    ),
  }
}
