/*
 * Builds the text of suggestions by slicing the typed query at the spans of its nodes, so quotes
 * and spelling stay as they were entered. Repeated qualifiers become a comma list or an OR group,
 * an OR beside an AND gets up to two bracketings, and nested parentheses are flattened into an
 * expression tree and written again with fewer levels. A part that has no such form gives
 * undefined, which passes upwards and drops the suggestion that needs it.
 */
import {
  classifySide,
  hasOneKey,
  isFilter,
  liveNodes,
  splitSides,
  type FilterNode,
  type ParenNode,
  type QualifierNode,
  type QueryNode,
} from './query-tree.ts'
import type { Span } from './tokenize.ts'

// What a problem offers to write instead, made of the pieces as they were typed.

const typedText = (text: string, nodes: readonly Span[], separator = ' ') =>
  nodes.map(({ from, to }) => text.slice(from, to)).join(separator)

export const orForm = (text: string, qualifiers: readonly Span[]): string => `(${typedText(text, qualifiers, ' OR ')})`

/**
 * Keeps the first head and joins the values behind it: `repo:a` and `repo:b` give `repo:a,b`.
 * Presence words such as `has:session` take no list, so one of them turns the whole into an OR
 * group. The list must not be empty.
 */
export function commaFormOf(text: string, qualifiers: readonly QualifierNode[]): string {
  if (qualifiers.some(({ piece }) => piece!.head.entry.presence)) return orForm(text, qualifiers)
  const values = qualifiers.map(({ from, to, piece }) => ({ from: from + piece!.head.length, to }))
  return text.slice(qualifiers[0]!.from, values[0]!.from) + typedText(text, values, ',')
}

function qualifiersOf(node: QueryNode): FilterNode[] | undefined {
  if (node.kind !== 'paren') return isFilter(node) ? [node] : undefined
  const side = classifySide(node, true)
  return side.kind === 'side' ? side.qualifiers : undefined
}

function sideText(text: string, side: readonly QueryNode[]): string | undefined {
  const parts = side.map(qualifiersOf)
  if (side.length === 0 || parts.includes(undefined)) return undefined
  // Values of one key need no parentheses of their own beside an OR; mixed keys do.
  return side.length === 1 || hasOneKey(side)
    ? typedText(text, side)
    : `(${typedText(text, parts.flat() as FilterNode[])})`
}

/** How many nodes from the start of the list belong to the OR beside it. */
function runLength(nodes: readonly QueryNode[]): number {
  // Counts neighbours of one key, which belong together; a parenthesis that can be a side counts
  // as one.
  const [first] = nodes
  if (!isFilter(first)) return first && qualifiersOf(first) ? 1 : 0
  const end = nodes.findIndex((node) => !isFilter(node) || node.key !== first.key)
  return end < 0 ? nodes.length : end
}

/** The two things that an OR beside an AND may have meant. */
export function orSuggestions(
  text: string,
  sides: readonly QueryNode[][],
  wrapsInside: boolean,
): { andInside?: string; andOutside?: string } {
  const texts = sides.map((side) => sideText(text, side))
  const joined = texts.includes(undefined) ? undefined : texts.join(' OR ')
  const andInside = joined && wrapsInside ? `(${joined})` : joined

  // The first side is reversed because its run is counted from the OR backwards.
  const [first = [], last = []] = [sides[0], sides.at(-1)]
  const [before, behind] = [runLength(first.toReversed()), runLength(last)]
  const middle = texts.slice(1, -1)
  // With `before` at 0, `slice(-0)` would take the whole side; the check below discards that
  // result. In `repo:a progress:done OR repo:b` both runs are 1, which gives `repo:a
  // (progress:done OR repo:b)`.
  const group = [typedText(text, first.slice(-before)), ...middle, typedText(text, last.slice(0, behind))].join(' OR ')
  const andOutside =
    before > 0 && behind > 0 && !middle.includes(undefined)
      ? [typedText(text, first.slice(0, -before)), `(${group})`, typedText(text, last.slice(behind))]
          .filter(Boolean)
          .join(' ')
      : undefined
  return { ...(andInside && { andInside }), ...(andOutside && andOutside !== andInside && { andOutside }) }
}

type Expression = FilterNode | { kind: 'all' | 'any'; items: Expression[] }

/** The expression without the levels that change nothing. Undefined where merging them would change the meaning. */
function flatten(node: QueryNode): Expression | undefined {
  if (node.kind !== 'paren') return isFilter(node) ? node : undefined
  if (node.closeFrom === undefined) return undefined
  return combine(
    'any',
    splitSides(liveNodes(node.children)).map((side) => combine('all', side.map(flatten))),
  )
}

/**
 * A single item is returned bare, which is how a needless level disappears.
 */
function combine(kind: 'all' | 'any', given: (Expression | undefined)[]): Expression | undefined {
  if (given.length === 0 || given.includes(undefined)) return undefined
  if (given.length === 1) return given[0]
  const keysOf = (items: Expression[]) =>
    new Set(items.flatMap((item) => (item.kind === 'qualifier' && !item.excludes ? item.key! : [])))
  const nested = given.flatMap((item) => (item?.kind === kind ? [item.items] : []))
  // Each list counts a key once, so a key met twice sits on two levels. `repo:a (repo:b
  // progress:done)` gives repo, repo, progress: 2 distinct of 3, so no merge.
  const keys = [given as Expression[], ...nested].flatMap((items) => [...keysOf(items)])
  // Two values of one key mean both while they stand apart, and either side by side.
  if (kind === 'all' && new Set(keys).size < keys.length) return undefined
  return { kind, items: (given as Expression[]).flatMap((item) => (item.kind === kind ? item.items : item)) }
}

function filtersOf(expression: Expression): FilterNode[] | undefined {
  const items = expression.kind === 'all' ? expression.items : [expression]
  return items.every((item) => item.kind === 'qualifier') ? items : undefined
}

/** The parenthesis without those inside it that change nothing. */
export function unnestedForm(text: string, paren: ParenNode, as: 'side' | 'group'): string | undefined {
  const expression = flatten(paren)
  if (!expression) return undefined
  const asSide = (side: Expression) => {
    const filters = filtersOf(side)
    return filters && (hasOneKey(filters) ? typedText(text, filters) : `(${typedText(text, filters)})`)
  }
  if (as === 'side') return asSide(expression)
  // Without an OR at the top, the group is one list of filters, and an OR left inside it makes
  // that impossible.
  if (expression.kind !== 'any') return filtersOf(expression) && `(${typedText(text, filtersOf(expression)!)})`
  const sides = expression.items.map(asSide)
  return sides.includes(undefined) ? undefined : `(${sides.join(' OR ')})`
}
