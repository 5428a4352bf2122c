/*
 * Turns formulas between escaped brackets into math nodes, after the parser has already split the
 * text into siblings. The parsed values have lost their backslashes, so the delimiters are looked
 * up in the source, within the range that each text node covers. A formula may begin in one text
 * and end in a later sibling; everything between is replaced by one node that holds the raw
 * source. The texts at both ends are cut, which needs a way from source offsets back to places in
 * the parsed value.
 */
import type { Nodes, PhrasingContent, Text } from 'mdast'
import type { Point } from 'unist'
import type { WorkBudget } from './work-budget.ts'

type RunKind = 'inline' | 'display'

/** Formulas as most models write them. To the parser, these are only escaped brackets. */
const closingDelimiters: Readonly<Record<string, { kind: RunKind; close: string }>> = {
  '\\(': { kind: 'inline', close: '\\)' },
  '\\[': { kind: 'display', close: '\\]' },
}

/**
 * Offsets into the whole source; `end` is the first one behind the range.
 */
interface SourceRange {
  start: number
  end: number
}

/** Finds formulas in the source under the texts, and puts them in the place of the nodes that they cover. */
export function splitDelimitedRuns<Child extends Nodes>(
  children: readonly Child[],
  source: string,
  budget?: WorkBudget,
): (Child | PhrasingContent)[] {
  const nodes: (Child | PhrasingContent)[] = [...children]
  for (let index = 0; index < nodes.length; index += 1) {
    const first = readRange(nodes[index]!)
    const open = first && findOpening(source, first, budget)
    const end = open && findClosing(nodes, index, open, source, budget)
    if (!first || !open || !end) continue

    // Both delimiters are two characters long. Taking the source rather than the nodes gives back
    // marks that the parser read as emphasis, as in `\(a*b*c\)`.
    const content = source.slice(open.at + 2, end.at)
    budget?.spend(content.length)
    if (content.trim() === '') continue

    // Both cuts come before the splice, since opening and closing may lie in the same node.
    const before = cutText(nodes[index] as Text, { start: first.start, end: open.at }, source, budget)
    const after = cutText(nodes[end.index] as Text, { start: end.at + 2, end: end.range.end }, source, budget)
    const replacement = [...before, createFormula(open.kind, content), ...after]
    nodes.splice(index, end.index - index + 1, ...(budget?.wrapArray(replacement) ?? replacement))
    // The text after the formula comes next, and may hold another one.
    index += before.length
  }
  return nodes
}

/** Drawn as the parser's own formulas are; there, a displayed one is a block. */
const createFormula = (kind: RunKind, value: string) =>
  ({ type: kind === 'display' ? 'math' : 'inlineMath', value }) as PhrasingContent

/**
 * Only texts with a known position can open or close a formula. Other nodes may lie inside one,
 * but a delimiter within them isn't seen.
 */
function readRange(node: Nodes): SourceRange | undefined {
  const start = node.position?.start.offset
  const end = node.position?.end.offset
  return node.type === 'text' && start !== undefined && end !== undefined ? { start, end } : undefined
}

function findOpening(source: string, { start, end }: SourceRange, budget: WorkBudget | undefined) {
  budget?.spend(end - start)
  // Goes on in steps of two, so that an escaped backslash takes its partner along: in `\\(` the
  // second backslash opens nothing.
  for (let at = source.indexOf('\\', start); at >= 0 && at + 1 < end; at = source.indexOf('\\', at + 2)) {
    const delimiter = closingDelimiters[source.slice(at, at + 2)]
    if (delimiter) return { at, ...delimiter }
  }
  return undefined
}

function findClosing(
  nodes: readonly Nodes[],
  from: number,
  open: { at: number; close: string },
  source: string,
  budget: WorkBudget | undefined,
) {
  for (let index = from; index < nodes.length; index += 1) {
    const range = readRange(nodes[index]!)
    if (!range) continue
    const start = index === from ? open.at + 2 : range.start
    budget?.spend(range.end - start)
    // The slice ends the search with the node; on the whole source it would run on into text that
    // belongs to other nodes.
    const at = source.slice(start, range.end).indexOf(open.close)
    if (at >= 0) return { index, range, at: start + at }
  }
  return undefined
}

function cutText(node: Text, { start, end }: SourceRange, source: string, budget: WorkBudget | undefined): Text[] {
  if (start >= end) return []
  budget?.enterNode(0)
  const origin = node.position!.start
  const value = node.value.slice(findInValue(node, source, start), findInValue(node, source, end))
  // The remainder needs a position of its own, as the next round reads its range from there to
  // look for another formula.
  const position = { start: pointAt(origin, source, start), end: pointAt(origin, source, end) }
  return [{ type: 'text', value, position }]
}

const escape = /\\[!-/:-@[-`{-~]/y
const entity = /&(?:#\d+|#x[\da-f]+|\w+);/iy

/** Where in a text's value the character at `offset` of the source stands. The value has no escapes and line prefixes. */
function findInValue({ value, position }: Text, source: string, offset: number): number {
  let index = 0
  let at = position!.start.offset!
  // Walks source and value side by side. For the source `a\*b` and offset 3, `a` moves both by one
  // and `\*` moves the source by two and the value by one, so the result is 2, where `b` stands.
  while (at < offset) {
    const character = value[index]
    const escaped = matchAt(escape, source, at)
    const named = matchAt(entity, source, at)
    if (escaped && escaped[1] === character) {
      at += 2
      index += 1
    } else if (named && (character !== '&' || /^&(?:amp|#38|#x26);$/i.test(named))) {
      at += named.length
      index += String.fromCodePoint(value.codePointAt(index) ?? 0).length
    } else {
      // A character that the value lacks, such as a quote's `>` at the start of a line, moves only
      // the source.
      if (source[at] === character) index += 1
      at += 1
    }
  }
  return index
}

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  // The patterns are sticky and shared, so each call has to set where they match.
  pattern.lastIndex = at
  return pattern.exec(text)?.[0]
}

function pointAt(origin: Point, source: string, offset: number): Point {
  const lines = source.slice(origin.offset, offset).split('\n')
  const lastLength = lines.at(-1)!.length
  const isSameLine = lines.length === 1
  return { line: origin.line + lines.length - 1, column: (isSameLine ? origin.column : 1) + lastLength, offset }
}
