import { listOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { IssueStateFilter } from '#common/providers/search-criteria.ts'
import { isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import { encodePageCursor } from '#backend/providers/clients/facade/page-cursor.ts'

/**
 * The position in a tracker's list. A page holds the issues of several projects in a row. The cursor also names what
 * earlier pages failed to read.
 */
export interface TrackerPageCursor {
  currentPage: number
  /** Set when one page holds every project. */
  unpaged?: true
  nextPage?: number
  retryPages?: number[]
  retryProjects?: string[]
  completedProjects?: string[]
  state?: IssueStateFilter
  linearProjects?: string[]
}

const type = 'issue-tracker-page'

const nonEmpty = <Item>(list: Item[]) => (list.length > 0 ? list : undefined)
const pageList = (value: unknown) =>
  nonEmpty([...new Set(listOf(value).filter(isPositiveInteger))].sort((a, b) => a - b))
const keyList = (value: unknown) => nonEmpty([...new Set(listOf(value).flatMap((key) => textOf(key) ?? []))].sort())

/** Reads a cursor. An optional member is kept only when it is valid, and always written in the same way. */
function normalize(cursor: Partial<Record<keyof TrackerPageCursor, unknown>>): Omit<TrackerPageCursor, 'currentPage'> {
  return {
    unpaged: cursor.unpaged === true || undefined,
    nextPage: isPositiveInteger(cursor.nextPage) ? cursor.nextPage : undefined,
    retryPages: pageList(cursor.retryPages),
    retryProjects: keyList(cursor.retryProjects),
    completedProjects: keyList(cursor.completedProjects),
    state: cursor.state === 'closed' || cursor.state === 'all' ? cursor.state : undefined,
    linearProjects: keyList(cursor.linearProjects),
  }
}

export function parseTrackerPageCursor(text: string | undefined): TrackerPageCursor | undefined {
  const cursor = recordOf(parseJson(text ?? ''))
  if (cursor?.type !== type || !isPositiveInteger(cursor.currentPage)) return undefined
  return { currentPage: cursor.currentPage, ...normalize(cursor) }
}

/**
 * Makes the cursor after a page. `cursor.currentPage` is the page that was just read. Undefined when nothing is left to
 * read.
 */
export function writeTrackerPageCursor(cursor: TrackerPageCursor): string | undefined {
  const { nextPage, ...rest } = normalize(cursor)
  if (!nextPage && !rest.retryPages && !rest.retryProjects) return undefined
  if (nextPage && Object.values(rest).every((member) => member === undefined)) return encodePageCursor(nextPage)
  return JSON.stringify({ type, currentPage: cursor.currentPage + 1, nextPage, ...rest })
}
