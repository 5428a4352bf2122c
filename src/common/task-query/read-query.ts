import type { TaskQueryContext } from './context.ts'
import { parseGroupedTaskQuery, type TaskQueryParse } from './parse-grouped.ts'
import { orderSources, type TaskFilterState } from './tokens.ts'

export interface ReadOptions {
  /** Reads a text that is whole, as an agent's is: nothing unfinished is set aside. */
  strict?: boolean
}

/** A text without parentheses and operator words is a row of nodes to the grouped parser, so one reading serves both. */
export const readTaskQuery = (
  text: string,
  context: TaskQueryContext,
  { strict = false }: ReadOptions = {},
): TaskFilterState => filterStateFromParse(parseGroupedTaskQuery(text, context, strict), text)

function filterStateFromParse({ filters, free, groups, searchIns }: TaskQueryParse, text: string): TaskFilterState {
  const pieces = free.toSorted((a, b) => a.from - b.from)
  // Pieces that touch stay together: behind a space of ours, the second could become a filter when it is read again.
  const words = pieces.map(({ from, to }, index) => {
    const before = pieces[index - 1]
    return (!before || before.to === from ? '' : ' ') + text.slice(from, to)
  })
  const searchIn = orderSources(searchIns.flatMap(({ inGroup, sources = [] }) => (inGroup ? [] : sources)))
  return {
    filters: [...filters],
    q: words.join(''),
    ...(groups.length > 0 && { anyOf: groups }),
    ...(searchIn.length > 0 && { searchIn }),
  }
}
