import { createLogParser } from '#backend/git/parsers/log.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import type { CommitOrdering } from '../commits/types.ts'
import type { SubProviderContext } from '../context.ts'
import { translateSearch, type GraphSearch } from './search-arguments.ts'

export interface GraphSearchOptions {
  /** New results at most. */
  limit?: number
  ordering?: CommitOrdering
}

export interface GraphSearchResult {
  search: GraphSearch
  /** All that were found so far, in the graph's order: from sha to commit time in milliseconds. */
  results: ReadonlyMap<string, number>
  /** There may be more results, as also while the search still runs. */
  hasMore: boolean
}

const defaultMaxResults = 1000
const parser = createLogParser({ sha: '%H', date: '%ct' })

async function translate({ provider }: SubProviderContext, repoPath: string, search: GraphSearch) {
  return translateSearch(
    search,
    search.query.includes('@me') ? await provider.config.getCurrentUser(repoPath) : undefined,
  )
}

/** 0 where it cannot be counted cheaply, and on any failure. */
export async function countSearchResults(
  context: SubProviderContext,
  repoPath: string,
  search: GraphSearch,
  { maxCount = defaultMaxResults } = {},
  signal?: AbortSignal,
): Promise<number> {
  try {
    const { args, diffArgs, files, shas } = await translate(context, repoPath, search)
    if (shas.length > 0 || diffArgs.length > 0) return 0
    const options = { cwd: repoPath, errors: 'ignore', configs: logReadConfigs, cancellation: signal } as const
    const { stdout } = await context.git.run(
      options,
      'rev-list',
      '--count',
      `--max-count=${maxCount}`,
      ...args,
      '--',
      ...files,
    )
    return Number.parseInt(stdout, 10) || 0
  } catch {
    return 0
  }
}

/** Yields as git finds commits; the last page says whether there are more. */
export async function* searchGraphCore(
  context: SubProviderContext,
  repoPath: string,
  earlier: Omit<GraphSearchResult, 'hasMore'>,
  { limit = defaultMaxResults, ordering = 'date' }: GraphSearchOptions = {},
  signal?: AbortSignal,
): AsyncGenerator<GraphSearchResult, void> {
  const { search } = earlier
  const { args, diffArgs, files, shas } = await translate(context, repoPath, search)
  const selection =
    shas.length > 0
      ? ['--no-walk', '--ignore-missing', ...shas, '--']
      : [`--${ordering}-order`, ...diffArgs, ...args, '--', ...files]
  const output = context.git.stream(
    { cwd: repoPath, configs: logReadConfigs, cancellation: signal },
    'log',
    ...parser.arguments,
    ...selection,
  )

  // Known results are passed over by sha, not by count: commits may have come or gone since.
  const results = new Map(earlier.results)
  const maxSize = results.size + limit
  for await (const batch of parser.parseAsyncBatched(output)) {
    const found = batch.filter(({ sha }) => !results.has(sha))
    const room = maxSize - results.size
    for (const { sha, date } of found.slice(0, room)) results.set(sha, Number(date) * 1000)
    if (found.length > 0) yield { search, results: new Map(results), hasMore: true }
    if (found.length > room) return
  }
  yield { search, results, hasMore: false }
}
