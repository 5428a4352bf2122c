import { recordOf, textOf } from '#common/json/read.ts'
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { CollectionScope } from '#common/providers/reads/read-metadata.ts'
import { errorMessage } from '#common/text/error-message.ts'

export interface RowKind {
  /** The kind of rows in a sentence, such as "Jira issues". */
  rows: string
  /** The field by which people know a row. */
  key: string
  scope: CollectionScope
}

const namedSkips = 5

/**
 * Maps the rows of a page. One that can't be mapped is left out and named in the metadata, and doesn't fail the page.
 */
export function mapReadableRows<Raw, Row>(
  rows: readonly Raw[],
  map: (raw: Raw) => Row,
  kind: RowKind,
): Omit<ProviderPage<Row[]>, 'pageInfo'> {
  const data: Row[] = []
  const skipped: { key: string | undefined; note: string }[] = []
  for (const [index, row] of rows.entries()) {
    try {
      data.push(map(row))
    } catch (error) {
      const name = recordOf(row)?.[kind.key]
      const key = typeof name === 'number' ? String(name) : textOf(name)
      skipped.push({ key, note: `${key ?? `result ${index + 1}`} (${errorMessage(error)})` })
    }
  }
  if (skipped.length === 0) return { data }

  const notes = skipped.slice(0, namedSkips).map(({ note }) => note)
  const more = skipped.length > namedSkips ? ` and ${skipped.length - namedSkips} more` : ''
  const keys = skipped.flatMap(({ key }) => key ?? [])
  const message = `Skipped ${kind.rows} that could not be read: ${notes.join(', ')}${more}.`
  const skippedItems = { keys: [...new Set(keys)], total: skipped.length, complete: keys.length === skipped.length }
  const failure = { scope: kind.scope, kind: 'provider' as const, message, skippedItems }
  return { data, metadata: { completeness: 'partial', failures: [failure] } }
}
