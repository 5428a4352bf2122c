import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { AuthenticationError, ProviderRateLimitError } from '../core/errors.ts'
import { createRepetitionTest } from '../core/paging.ts'
import { failedReadMetadata } from '../core/read-failure.ts'
import { isUsableCursor, type PagedResult, type Paging } from './page-cursor.ts'

export interface DrainedRead<Item> {
  values: Item[]
  truncated?: true
  metadata?: ProviderReadMetadata
  /** The position at which to continue; present when the limit of pages was reached. */
  paging?: Paging
}

const defaultPageBudget = 20

/**
 * Reads page after page. With a `failureScope`, a page that fails ends the read with the rows before it and a failure in
 * its metadata; without one, and for a cancellation, the failure is thrown.
 */
export async function drainPages<Item>(
  readPage: (cursor: string | undefined) => Promise<PagedResult<Item> | undefined>,
  maxPages = defaultPageBudget,
  failureScope?: CollectionScope,
): Promise<DrainedRead<Item>> {
  const read: DrainedRead<Item> = { values: [] }
  const addMetadata = (metadata: ProviderReadMetadata | undefined) => {
    if (metadata) read.metadata = mergeCompleteness(read.metadata, metadata, 'disjoint')
  }
  const cutShort = (error?: unknown): DrainedRead<Item> => {
    if (error !== undefined && failureScope) addMetadata(failedReadMetadata(failureScope, error))
    return { ...read, truncated: true }
  }

  const usedCursors = new Set<string>()
  const repeats = createRepetitionTest()
  let cursor: string | undefined
  for (let pass = 1; ; pass++) {
    let page
    try {
      page = await readPage(cursor)
    } catch (error) {
      if (!failureScope || (pass === 1 && concernsWholeConnection(error, failureScope))) throw error
      return cutShort(error)
    }
    if (!page)
      return pass === 1 ? read : cutShort(new Error('Provider returned no page after advertising a continuation'))

    read.values.push(...page.values)
    addMetadata(page.metadata)
    if (page.truncated || page.paging?.truncated) read.truncated = true
    if (!page.paging?.more) return read
    cursor = page.paging.cursor
    if (!isUsableCursor(cursor) || usedCursors.has(cursor) || repeats(page.values)) return cutShort()
    if (pass >= maxPages) return { ...cutShort(), paging: page.paging }
    usedCursors.add(cursor)
  }
}

/**
 * Whether a failure affects the whole connection. When nothing was read yet, such a failure must keep its type, which
 * suspends the connection's other reads.
 */
function concernsWholeConnection(error: unknown, { resourceId, projectId, repositoryId }: CollectionScope): boolean {
  const isWholeProvider = (resourceId ?? projectId ?? repositoryId) === undefined
  return isWholeProvider && (AuthenticationError.is(error) || ProviderRateLimitError.is(error))
}
