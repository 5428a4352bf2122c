/*
 * Decides whether a parenthesis reads as an OR group, is flagged with its problems, or is passed
 * over as unfinished. The content is split into sides, and nested sides are flattened into their
 * filters. Problems and marks gather along the way, so the verdict can be drawn only after the
 * last side. A problem outranks an unfinished part.
 */
import {
  classifySide,
  hasOneKey,
  isFilter,
  isFlagged,
  liveNodes,
  operatorPieces,
  splitSides,
  type FilterNode,
  type ParenNode,
  type StructureProblemKind,
} from './query-tree.ts'
import { orSuggestions, unnestedForm } from './suggestions.ts'
import type { Span } from './tokenize.ts'

export interface StructureProblem extends Span {
  kind: StructureProblemKind
  commaForm?: string
  andInside?: string
  andOutside?: string
  unnested?: string
}

/** `drop`: it is still being typed, and adds nothing. */
export type GroupAnalysis =
  | { kind: 'group'; sides: FilterNode[][]; operators: Span[] }
  | { kind: 'flagged'; problems: StructureProblem[] }
  | { kind: 'drop' }

/** Whether a parenthesis that holds filters is an OR group. */
export function analyseGroup(text: string, paren: ParenNode, strict: boolean): GroupAnalysis {
  // A set, so that the same mistake on several sides is reported once.
  const kinds = new Set<StructureProblemKind>()
  const marks = new Set<'drop' | 'reported'>()
  const operators = operatorPieces(paren)
  const written = splitSides(paren.children)
  const isOpen = paren.closeFrom === undefined
  if (strict && isOpen) kinds.add('parenUnmatched')

  const sides = written.map((nodes, index) => {
    const live = liveNodes(nodes)
    if (live.length === 0) {
      // Unfinished means nodes of which none is live, or nothing yet on the last side of an open
      // parenthesis. A blank side elsewhere is a dangling OR; in strict mode, so is an unfinished
      // one among several sides.
      const isUnfinished = nodes.length > 0 || (isOpen && index === written.length - 1)
      if (!isUnfinished || (strict && written.length > 1)) kinds.add('orDangling')
      else if (!strict || nodes.length > 0) marks.add('drop')
    }
    const qualifiers = live.flatMap((node) => {
      if (isFilter(node)) return node
      const nested = node.kind === 'paren' ? classifySide(node, strict) : undefined
      if (nested?.kind === 'side') {
        // The filters of a nested side become the group's own, so its operators have to come
        // along.
        operators.push(...operatorPieces(node as ParenNode))
        return nested.qualifiers
      }
      if (nested?.kind === 'problem') kinds.add(nested.problem)
      else if (nested) marks.add(nested.kind)
      else if (isFlagged(node)) marks.add('reported')
      else kinds.add('textInGroup')
      return []
    })
    // A parenthesis beside other live nodes makes a side crowded. That, or filters of more than
    // one key, matters once an OR divides the group; a single side may hold both.
    const isCrowded = live.length > 1 && live.some(({ kind }) => kind === 'paren')
    if (written.length > 1 && (isCrowded || !hasOneKey(live.filter(isFilter)))) kinds.add('orSideNeedsParens')
    return qualifiers
  })

  if (kinds.size === 0 && !marks.has('reported'))
    return marks.has('drop') ? { kind: 'drop' } : { kind: 'group', sides, operators }
  // A rewrite is offered when one kind of problem stands alone; with two, each is listed without
  // one.
  const isOnly = kinds.size === 1 && !marks.has('reported')
  const unnested = isOnly && kinds.has('parenTooDeep') && unnestedForm(text, paren, 'group')
  // Each problem spans the whole parenthesis. A `reported` mark without any kind still ends as
  // flagged, with an empty list.
  const problems = [...kinds].map((kind) => ({
    kind,
    from: paren.from,
    to: paren.to,
    ...(isOnly && kind === 'orSideNeedsParens' && orSuggestions(text, written.map(liveNodes), true)),
    ...(unnested && { unnested }),
  }))
  return { kind: 'flagged', problems }
}
