import { isCount } from '#common/json/checks.ts'
import { parseJson, recordOf } from '#common/json/read.ts'
import type { ProviderFailureClass } from '#common/providers/reads/read-metadata.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { isUsableCursor } from '#backend/providers/clients/facade/page-cursor.ts'

/** The position of a search, which is completely contained in the cursor. */
export interface SearchPosition {
  page: number
  /** The next offset of each facet; null for one that has no more. */
  starts: (number | null)[]
  failed: { facet: number; kind: ProviderFailureClass }[]
  /** The facets whose last read failed, and which are tried once more. */
  retrying: number[]
  truncated: boolean
}

const failureKinds = new Set<unknown>(['authentication', 'not-found', 'rate-limit', 'provider', 'network', 'unknown'])

const signatureOf = (key: string, { page, starts, failed, retrying, truncated }: SearchPosition) =>
  digestOf([key, page, starts, failed, retrying, truncated])

export function writeDataCenterSearchCursor(key: string, position: SearchPosition): string {
  const { page, starts, ...state } = position
  return JSON.stringify({ key, page, starts, state: { ...state, signature: signatureOf(key, position) } })
}

export function parseDataCenterSearchCursor(text: string | undefined, key: string, facetCount: number): SearchPosition {
  if (!isUsableCursor(text)) {
    return { page: 1, starts: Array.from({ length: facetCount }, () => 0), failed: [], retrying: [], truncated: false }
  }
  const { key: ownKey, page, starts, state } = recordOf(parseJson(text)) ?? {}
  if (
    ownKey !== key ||
    !(isCount(page) && page >= 2) ||
    !(Array.isArray(starts) && starts.length === facetCount) ||
    !starts.every((start) => start === null || isCount(start)) ||
    !starts.some(isCount)
  ) {
    throw new Error('Invalid Bitbucket Data Center pull request search cursor for this connection or query')
  }

  const { failed, retrying, truncated, signature } = recordOf(state) ?? {}
  if (
    typeof truncated === 'boolean' &&
    Array.isArray(retrying) &&
    retrying.every((facet) => isCount(facet) && isCount(starts[facet])) &&
    Array.isArray(failed) &&
    failed
      .map(recordOf)
      .every((entry) => isCount(entry?.facet) && starts[entry.facet] === null && failureKinds.has(entry.kind))
  ) {
    const position = { page, starts, failed, retrying, truncated }
    if (signatureOf(key, position) === signature) return position
  }
  // What went wrong on earlier pages is no longer known, so the search can't pass for whole.
  return { page, starts, failed: [], retrying: [], truncated: true }
}
