import type { ProviderPage, ProviderPageInfo } from '#common/providers/provider-records.ts'
import type {
  CollectionScope,
  ProviderReadFailure,
  ProviderReadMetadata,
  ProviderReadOmission,
  ReadCompleteness,
} from '#common/providers/reads/read-metadata.ts'
import { mapWithConcurrency } from './concurrency.ts'
import { createRepetitionTest, isPositiveInteger } from './paging.ts'
import { readFailureEntry } from './read-failure.ts'

/** Reads one page: the first without a cursor, then each at the `endCursor` or `nextPage` of the one before. */
export type PageReader<Item, Cursor extends string | number = string | number> = (
  cursor: Cursor | undefined,
) => Promise<ProviderPage<Item[]>>

/**
 * Reads all pages. `stalled` is set when a continuation was repeated or went backwards; the caller then reports the
 * read as partial.
 */
export async function readAllProviderPages<Item, Cursor extends string | number = string | number>(
  readPage: PageReader<Item, Cursor>,
): Promise<{ data: Item[]; stalled: boolean }> {
  const data: Item[] = []
  const advances = createAdvanceTest()
  const repeats = createRepetitionTest()
  let cursor: Cursor | undefined
  for (;;) {
    const page = await readPage(cursor)
    data.push(...page.data)
    if (!page.pageInfo?.hasNextPage) return { data, stalled: false }
    const next = continuationOf(page.pageInfo)
    if (!advances(cursor, next) || repeats(page.data)) return { data, stalled: true }
    cursor = next as Cursor
  }
}

const continuationOf = (pageInfo: ProviderPageInfo) =>
  'endCursor' in pageInfo ? pageInfo.endCursor : pageInfo.nextPage

function createAdvanceTest() {
  const seen = new Set<string>()
  return (previous: string | number | undefined, next: string | number | null | undefined) => {
    if (typeof next === 'number') return typeof previous !== 'number' || next > previous
    return typeof next === 'string' && !seen.has(next) && Boolean(seen.add(next))
  }
}

export interface CollectionReadOptions<Collection, Result> {
  /** Reads one collection; a missing result skips it. */
  run(collection: Collection): Promise<Result | null | undefined>
  toCollectionScope(collection: Collection): CollectionScope
  completeness?(result: Result): ReadCompleteness
  /** How many collections are read at once; all when absent. */
  concurrency?: number
}

/** Reads each collection once. One that fails is named in the metadata, and doesn't affect the others. */
export async function runCollectionReads<Collection, Result>(
  collections: readonly Collection[],
  options: CollectionReadOptions<Collection, Result>,
): Promise<{ successes: { scope: CollectionScope; result: Result }[]; metadata: ProviderReadMetadata }> {
  const { concurrency } = options
  if (concurrency !== undefined && !isPositiveInteger(concurrency)) {
    throw new Error('concurrency must be a positive integer')
  }
  const outcomes = await mapWithConcurrency(collections, concurrency ?? Infinity, async (collection) => {
    const scope = options.toCollectionScope(collection)
    try {
      return { scope, result: await options.run(collection) }
    } catch (error) {
      return { scope, failure: readFailureEntry(scope, error) }
    }
  })

  const successes: { scope: CollectionScope; result: Result }[] = []
  const failures: ProviderReadFailure[] = []
  const omissions: ProviderReadOmission[] = []
  const levels = new Set<ReadCompleteness>()
  for (const { scope, result, failure } of outcomes) {
    if (failure) failures.push(failure)
    if (result === undefined || result === null) continue
    const level = options.completeness?.(result) ?? 'complete'
    if (level !== 'complete') omissions.push({ scope, kind: 'pagination-incomplete' })
    levels.add(level)
    successes.push({ scope, result })
  }
  const isPartial = failures.length > 0 || levels.has('partial')
  return {
    successes,
    metadata: {
      completeness: isPartial ? 'partial' : levels.has('unknown') ? 'unknown' : 'complete',
      ...(failures.length > 0 && { failures }),
      ...(omissions.length > 0 && { omissions }),
    },
  }
}

/** Reads every page of every scope. A scope that fails on a later page keeps the rows before it. */
export async function fanOutScopes<Scope, Item, Cursor extends string | number = string | number>(
  scopes: readonly Scope[],
  options: {
    /** Answers a reader for the scope's pages; undefined skips the scope. */
    openScope(scope: Scope): PageReader<Item, Cursor> | undefined
    toCollectionScope(scope: Scope): CollectionScope
    concurrency?: number
  },
): Promise<{ results: { scope: CollectionScope; data: Item[] }[]; metadata: ProviderReadMetadata }> {
  const rows = scopes.map((scope) => ({ scope, data: [] as Item[] }))
  const { metadata } = await runCollectionReads(rows, {
    async run({ scope, data }) {
      const readPage = options.openScope(scope)
      if (!readPage) return undefined
      return readAllProviderPages<Item, Cursor>(async (cursor) => {
        const page = await readPage(cursor)
        data.push(...page.data)
        return page
      })
    },
    toCollectionScope: ({ scope }) => options.toCollectionScope(scope),
    completeness: ({ stalled }) => (stalled ? 'partial' : 'complete'),
    concurrency: options.concurrency,
  })
  return { results: rows.map(({ scope, data }) => ({ scope: options.toCollectionScope(scope), data })), metadata }
}
