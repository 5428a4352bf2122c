/*
 * Cuts one page out of a list that is held whole, and writes the cursor for the next. The cursor
 * holds the tool's name and an offset, so paging counts on the list keeping its order between
 * calls.
 */
import { z } from 'zod'
import { isCount } from '#common/json/checks.ts'
import { ToolError } from '../tool-error.ts'
import { readCursor, writeCursor } from '../transcript-reader/cursors.ts'
import type { ListHeader } from './answers.ts'
import type { WorkspaceToolName } from './tool-names.ts'

export interface PageLimits {
  default: number
  max: number
}

const commonLimits: PageLimits = { default: 25, max: 100 }
const cursorPrefix = 'lst1.'

/** The arguments `limit` and `cursor` of a tool that lists. */
export const pagingArguments = (limits = commonLimits) => ({
  limit: z.int().min(1).optional().describe(`Rows per page (default ${limits.default}, at most ${limits.max}).`),
  cursor: z.string().optional().describe('The `next` of an earlier answer of this tool, for the following page.'),
})

export const detailArgument = z
  .enum(['short', 'full'])
  .default('short')
  .describe('How much each row tells: short (default) or full.')

/** The rows that the arguments ask for, and the header of their list answer. */
export function cutPage<Row>(
  tool: WorkspaceToolName,
  all: readonly Row[],
  { limit, cursor }: { limit?: number | undefined; cursor?: string | undefined },
  limits = commonLimits,
): { header: ListHeader; rows: Row[] } {
  // A limit that is too high is lowered, not refused: with the common limits 500 becomes 100, and
  // the header says so.
  const size = Math.min(limit ?? limits.default, limits.max)
  const start = cursor ? readOffset(tool, cursor) : 0
  // With 60 rows and a size of 25, pages start at 0, 25 and 50. The last would end at 75, so it
  // gets no `next`.
  const end = start + size
  return {
    header: {
      total: all.length,
      next: end < all.length ? writeCursor(cursorPrefix, { t: tool, o: end }) : undefined,
      limit: limit !== undefined && limit > size ? size : undefined,
    },
    rows: all.slice(start, end),
  }
}

function readOffset(tool: WorkspaceToolName, cursor: string): number {
  // An unreadable cursor leaves both fields undefined, and so meets the same error as another
  // tool's cursor.
  const { t, o } = readCursor(cursorPrefix, cursor) ?? {}
  if (t === tool && isCount(o)) return o
  throw new ToolError(
    `That cursor is not one ${tool} gave. Pass the next of its last answer, or no cursor for the first page.`,
    'badValue',
  )
}
