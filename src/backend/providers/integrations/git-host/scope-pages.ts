import { parseJson, recordOf } from '#common/json/read.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { mapSettledWithConcurrency, throwIfAllFailed } from '#common/collections/map-settled.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { failedReadMetadata } from '#backend/providers/clients/core/read-failure.ts'
import { isUsableCursor, noCursor, type PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'

export interface ScopeReader<Item> {
  /** Names the scope in the cursor, so it must be the same on every page. */
  key: string
  scope: CollectionScope
  readPage: (cursor: string | undefined) => Promise<PagedResult<Item> | undefined>
}

/**
 * Reads a page of a list that the host can only serve in parts: by repository, by project, by filter. It contains the
 * next page of every part that has one. A part that fails is named in the metadata, and the same page of it is read
 * again with the next pages of the others. When all fail, the first failure is thrown.
 */
export async function readScopesPage<Item>(
  readers: readonly ScopeReader<Item>[],
  cursor: string | undefined,
): Promise<PagedResult<Item>> {
  const position = parseScopesCursor(cursor)
  const open = position ? readers.filter(({ key }) => position.cursors.has(key)) : readers
  const outcomes = await mapSettledWithConcurrency(open, providerConcurrency, ({ key, readPage }) =>
    readPage(position?.cursors.get(key) || undefined),
  )
  throwIfAllFailed(outcomes)

  const values: Item[] = []
  const cursors: { key: string; cursor: string }[] = []
  const failed: typeof cursors = []
  let metadata: ProviderReadMetadata | undefined
  for (const [index, { key, scope }] of open.entries()) {
    const outcome = outcomes[index] as (typeof outcomes)[number]
    const page = outcome.status === 'fulfilled' ? outcome.value : undefined
    values.push(...(page?.values ?? []))
    const found = outcome.status === 'fulfilled' ? page?.metadata : failedReadMetadata(scope, outcome.reason)
    const next = page?.paging?.more ? page.paging.cursor : undefined
    const advances = isUsableCursor(next) && next !== position?.cursors.get(key)
    const isCut = page?.truncated || page?.paging?.truncated || (next !== undefined && !advances)
    // A page that is complete in itself says nothing about those that can't be reached after it.
    const isWronglyWhole = isCut && (found?.completeness ?? 'complete') === 'complete'
    metadata = mergeCompleteness(metadata, isWronglyWhole ? { ...found, completeness: 'partial' } : found, 'disjoint')
    if (advances) cursors.push({ key, cursor: next })
    if (outcome.status === 'rejected') failed.push({ key, cursor: position?.cursors.get(key) ?? '' })
  }

  const page = position?.page ?? 1
  const more = cursors.length > 0
  const truncated = metadata !== undefined && metadata.completeness !== 'complete'
  return {
    values,
    paging: {
      cursor: more ? JSON.stringify({ cursors: [...cursors, ...failed], page: page + 1 }) : noCursor,
      more,
      page,
      ...(truncated && { truncated }),
    },
    ...(metadata && { metadata }),
  }
}

function parseScopesCursor(text: string | undefined) {
  const { cursors, page } = recordOf(parseJson(text ?? noCursor)) ?? {}
  if (!Array.isArray(cursors)) return undefined
  const entries = cursors.map((entry) => [String(recordOf(entry)?.key), String(recordOf(entry)?.cursor)] as const)
  return { cursors: new Map(entries), page: typeof page === 'number' ? page : 2 }
}

/** Marks a page as incomplete because of failures before its scopes were known, such as that of an organization. */
export function withGaps<Item>(
  page: PagedResult<Item>,
  ...gaps: (ProviderReadMetadata | undefined)[]
): PagedResult<Item> {
  const metadata = gaps.reduce((merged, gap) => mergeCompleteness(merged, gap), page.metadata)
  if (!metadata || metadata.completeness === 'complete') return page
  return { ...page, metadata, paging: { cursor: noCursor, more: false, ...page.paging, truncated: true } }
}
