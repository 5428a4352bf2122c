/*
 * Reads a repository's history page by page with `git log`, starting from a fixed list of commits,
 * and turns each page into rows. All that belongs to one such walk sits in one object, `current`,
 * which the getters read and `loadMore` appends to. `refresh` builds a second walk beside it and
 * swaps it in only after its rows are read. Both run through one queue, as each depends on the
 * walk that the one before it left behind.
 */
import { createLogParser } from '#backend/git/parsers/log.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import type { CommitOrdering } from '../commits/types.ts'
import type { SubProviderContext } from '../context.ts'
import { compareGraphBaselines, getCurrentRefTips, getShallowBoundary, type BaselineChange } from './baseline.ts'
import { graphDecorationKey, groupRefsByCommit, readDecorationState } from './decorations.ts'
import { createRowStatsLoader, type StatsLoad } from './row-stats.ts'
import { createRowWalk, type ContainingRef } from './row-walk.ts'
import type { GraphRow, RowStats } from './rows.ts'
import type { SetTable } from './set-interner.ts'
import { GraphSessionWriteQueue } from './write-queue.ts'

export interface GraphSessionOptions {
  /** Commits in the first page. */
  limit?: number
  ordering?: CommitOrdering
  /**
   * Git then walks first parents only, and each row keeps one parent; a merge is still typed as
   * one.
   */
  onlyFollowFirstParent?: boolean
  includeStats?: boolean
  /** Sees each row once, when it is complete. */
  rowProcessor?: (row: GraphRow) => void
}

/** Pages through the history as it was when the session was opened or last refreshed. */
export interface GraphSession {
  readonly rows: readonly GraphRow[]
  readonly hasMore: boolean
  readonly reachability: SetTable<ContainingRef> | undefined
  /** From an upstream's name to the local branch that tracks it. */
  readonly trackedBy: ReadonlyMap<string, string>
  readonly stats: RowStats
  /** The statistics of the last page, while they load. */
  readonly statsLoad: StatsLoad | undefined
  /** The rows that it added. `superseded`: refresh first, since they would not fit those before them. @uncalled */
  loadMore(limit?: number, signal?: AbortSignal): Promise<GraphRow[] | 'superseded'>
  /** Reads as many commits as were loaded anew, if anything changed; answers what did. */
  refresh(signal?: AbortSignal): Promise<BaselineChange | 'refs-changed' | undefined>
}

const defaultPageSize = 500
const parser = createLogParser({ sha: '%H', parents: '%P', author: '%aN', email: '%aE', date: '%ct', subject: '%s' })

export async function openGraphSession(
  context: SubProviderContext,
  repoPath: string,
  options: GraphSessionOptions = {},
  openSignal?: AbortSignal,
): Promise<GraphSession> {
  const { git, provider } = context
  const { limit: pageSize = defaultPageSize, ordering = 'date', onlyFollowFirstParent, includeStats } = options
  const queue = new GraphSessionWriteQueue()

  async function readBaseline(signal?: AbortSignal) {
    const [shallowBoundary, refTips] = await Promise.all([
      getShallowBoundary(context, repoPath, signal),
      getCurrentRefTips(context, repoPath, signal),
    ])
    return { shallowBoundary, refTips }
  }

  /** Pins the commits that the walk starts from, so that every page continues the same history. */
  async function beginWalk(prefetched: RowStats | undefined, signal?: AbortSignal) {
    const baseline = await readBaseline(signal)
    const [state, stash] = await Promise.all([
      readDecorationState(context, repoPath, signal),
      provider.stash.getStash(repoPath, signal),
    ])
    const refsBySha = groupRefsByCommit(repoPath, state, baseline.refTips)
    const stashes = new Set(stash?.stashes.keys())
    // HEAD is added for when it is detached on a commit that no ref names. Sorted, so that the
    // same tips give the same `key` in whatever order they were read. With none, as in an empty
    // repository, `hasMore` starts false and git is not asked for a log.
    const tips = [...new Set([...refsBySha.keys(), ...stashes, ...(state.head.sha ? [state.head.sha] : [])])].sort()
    const localTips = new Set(refsBySha.keys().filter((sha) => refsBySha.get(sha)!.heads))
    return {
      baseline,
      key: JSON.stringify([graphDecorationKey(repoPath, state), tips, [...refsBySha]]),
      refsBySha,
      tips,
      stashes,
      /** The commits in which a stash keeps its index and its untracked files. */
      stashParts: new Set<string>(),
      decorator: createRowWalk(state.head.sha, localTips),
      statsLoader: createRowStatsLoader(git, repoPath, prefetched),
      statsLoad: undefined as StatsLoad | undefined,
      rows: [] as GraphRow[],
      commitsRead: 0,
      hasMore: tips.length > 0,
    }
  }

  // Asks for one commit beyond the limit to learn whether more follow: with a limit of 500, 501
  // records set `hasMore`, and the last is dropped and comes first on the next page.
  async function readPage(walk: Awaited<ReturnType<typeof beginWalk>>, limit: number, signal?: AbortSignal) {
    if (!walk.hasMore) return []
    const { stdout } = await git.run(
      { cwd: repoPath, configs: logReadConfigs, cancellation: signal, stdin: `${walk.tips.join('\n')}\n` },
      'log',
      `--${ordering}-order`,
      onlyFollowFirstParent ? '--first-parent' : undefined,
      `--skip=${walk.commitsRead}`,
      `--max-count=${limit + 1}`,
      ...parser.arguments,
      '--stdin',
      '--',
    )
    const records = [...parser.parse(stdout)]
    walk.hasMore = records.length > limit
    const page: GraphRow[] = []
    for (const record of records.slice(0, limit)) {
      const { sha } = record
      // Counts commits and not rows, as `--skip` does: 500 commits with two stash parts among them
      // give 498 rows, yet the next page has to skip 500.
      walk.commitsRead++
      // Git lists children before their parents here, so a stash has named its parts before they
      // come up, if need be on an earlier page. A part that a ref points to is shown.
      if (walk.stashParts.has(sha) && !walk.refsBySha.has(sha)) continue
      const parents = record.parents.split(' ').filter(Boolean)
      const type = walk.stashes.has(sha) ? 'stash' : parents.length > 1 ? 'merge' : 'commit'
      if (type === 'stash') for (const part of parents.splice(1)) walk.stashParts.add(part)
      if (onlyFollowFirstParent) parents.splice(1)
      const row: GraphRow = { ...record, ...walk.refsBySha.get(sha), type, parents, date: Number(record.date) * 1000 }
      walk.decorator.decorate(row)
      options.rowProcessor?.(row)
      page.push(row)
      walk.rows.push(row)
    }
    // Not awaited: the rows are returned while their statistics load.
    if (includeStats) walk.statsLoad = walk.statsLoader.load(page)
    return page
  }

  let current = await beginWalk(undefined, openSignal)
  await readPage(current, pageSize, openSignal)

  return {
    get rows() {
      return current.rows
    },
    get hasMore() {
      return current.hasMore
    },
    get reachability() {
      return current.decorator.buildReachability()
    },
    get trackedBy() {
      return current.decorator.trackedBy
    },
    get stats() {
      return current.statsLoader.stats
    },
    get statsLoad() {
      return current.statsLoad
    },

    loadMore: (limit = pageSize, signal) =>
      queue.runPage(async () => {
        if (!compareGraphBaselines(current.baseline, await readBaseline(signal)))
          return readPage(current, limit, signal)
        // Pages already queued are refused too, and the next refresh reads anew even if the refs
        // have returned to where they were.
        queue.taint()
        return 'superseded'
      }),

    refresh: (signal) =>
      queue.run(async () => {
        const next = await beginWalk(current.statsLoader.stats, signal)
        const rewritten = compareGraphBaselines(current.baseline, next.baseline)
        if (!rewritten && next.key === current.key && !queue.tainted) return undefined
        // With other parents, a commit changes other lines.
        if (rewritten) next.statsLoader = createRowStatsLoader(git, repoPath, undefined)
        // Done before the swap, so that a failed or cancelled read leaves the session with its old
        // rows. After three pages of 500 it reads 1500 commits in one go.
        await readPage(next, Math.max(pageSize, current.commitsRead), signal)
        current = next
        // Pages queued before this were meant to follow the old rows, so they answer `superseded`.
        // It also lifts a taint.
        queue.invalidate()
        return rewritten ?? 'refs-changed'
      }),
  }
}
