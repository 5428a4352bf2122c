import type { PhrasingContent, RootContent, TableRow } from 'mdast'
import { bracketPattern, monospacePattern, parseInline } from './jira-inline.ts'
import type { ParkedNodes } from './parked-nodes.ts'
import { maxInlineNodes } from './serialize.ts'

/**
 * How many empty cells the tables of one document may still add. A wide row above many short ones would otherwise need
 * millions.
 */
export interface PaddingBudget {
  cells: number
}

/** Finds the bars that separate cells, and the spans in which a bar doesn't. */
const cellTokenPattern = new RegExp(
  [
    /\\./,
    monospacePattern,
    /\{[^{}\n]{1,200}\}/,
    bracketPattern,
    /![^\s!|][^!|\n]{0,500}\.\w{3,4}\|[^!|\n]{1,200}!/,
    /(?<bar>\|\|?)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gu',
)

/** Parses a table, whose rows are lines that begin with a bar. Null for a table that needs too many empty cells. */
export function parseTable(lines: string[], parked: ParkedNodes, budget: PaddingBudget): RootContent | null {
  const rows = lines.map(splitRow)
  const hasHeader = rows[0]!.length > 0 && rows[0]!.every(({ isHeader }) => isHeader)
  const columns = rows.reduce((most, { length }) => Math.max(most, length), 1)
  const padding = columns * (rows.length + (hasHeader ? 0 : 1)) - rows.flat().length
  if (padding > budget.cells) return null
  budget.cells -= padding

  const parseCell = (source = ''): PhrasingContent[] => {
    const nodes = parseInline(source, parked, { isOneLine: true })
    return nodes.length > maxInlineNodes ? [{ type: 'text', value: parked.restoreAsText(source) }] : nodes
  }
  const children = (hasHeader ? rows : [[], ...rows]).map((cells): TableRow => ({
    type: 'tableRow',
    children: Array.from({ length: columns }, (_, at) => ({
      type: 'tableCell',
      children: parseCell(cells[at]?.source),
    })),
  }))
  return { type: 'table', align: Array.from({ length: columns }, () => null), children }
}

function splitRow(line: string): { source: string; isHeader: boolean }[] {
  const bars = [...line.matchAll(cellTokenPattern)].filter(({ groups }) => groups?.bar)
  const cells = bars.map(({ 0: bar, index }, at) => ({
    source: line.slice(index + bar.length, bars[at + 1]?.index),
    isHeader: bar === '||',
  }))
  return cells.at(-1)?.source.trim() ? cells : cells.slice(0, -1)
}
