import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { isPositiveInteger } from '../core/paging.ts'
import { decodePageCursor } from './page-cursor.ts'

/** A cursor was passed to a read that it doesn't belong to. That is the caller's fault, so it fails the call. */
export class ForeignCursorError extends Error {
  override readonly name = 'ForeignCursorError'

  constructor(read: string) {
    super(`${read} cursor was produced by a different query; restart the read without a cursor`)
  }
}

export interface PullRequestDrainCursor {
  /** Identifies the query. */
  key: string
  drain: string
  page: number
  /** The last item that was seen. */
  after: { time: number; identity: string }
}

export function parsePullRequestDrainCursor(text: string | undefined, key: string): PullRequestDrainCursor | undefined {
  if (text === undefined) return undefined
  const cursor = recordOf(parseJson(text))
  const drain = textOf(cursor?.drain)
  const time = finiteNumberOf(recordOf(cursor?.after)?.time)
  const identity = recordOf(cursor?.after)?.identity
  if (
    cursor?.key !== key ||
    !drain ||
    !isPositiveInteger(cursor.page) ||
    time === undefined ||
    typeof identity !== 'string'
  ) {
    throw new ForeignCursorError('Pull request search')
  }
  return { key, drain, page: cursor.page, after: { time, identity } }
}

export interface WorkItemCursor {
  key: string
  /**
   * The moment of the first page, at which the next ones are searched, too. Absent for a page that was requested by its
   * number.
   */
  snapshot?: string
  offset: number
  page: number
}

export function parseWorkItemCursor(
  text: string | undefined,
  key: string,
  pageSize: number,
): WorkItemCursor | undefined {
  if (text === undefined) return undefined
  const { page } = decodePageCursor(text)
  if (isPositiveInteger(page)) return page === 1 ? undefined : { key, offset: (page - 1) * pageSize, page }

  const cursor = recordOf(parseJson(text))
  const snapshot = textOf(cursor?.snapshot)
  const offset = cursor?.offset
  if (
    cursor?.key !== key ||
    !snapshot ||
    !(offset === 0 || isPositiveInteger(offset)) ||
    !isPositiveInteger(cursor.page)
  ) {
    throw new ForeignCursorError('Work item search')
  }
  return { key, snapshot, offset, page: cursor.page }
}
