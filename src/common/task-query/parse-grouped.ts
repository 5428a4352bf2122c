/*
 * Turns a query text into plain filters, groups of alternatives, search text and structure
 * problems. The tree is first simplified by dissolving simple parentheses, then the `AND`s are
 * settled, and then the remaining nodes are read either as one top-level `OR` or one by one. The
 * inner functions all write to the same `parse` object, so each node must be read only once.
 * Problems found along the way don't stop the reading: the filters involved are still applied
 * plainly, while the operators become search text.
 */
import { analyseGroup, type StructureProblem } from './analyse-group.ts'
import type { TaskQueryContext } from './context.ts'
import {
  buildQueryTree,
  classifySide,
  hasOneKey,
  isDanglingPair,
  isEmptyOpening,
  isFilter,
  isFlagged,
  isMixedPair,
  isOperand,
  isSimpleGroup,
  isStructured,
  liveNodes,
  operatorPieces,
  parenPiece,
  splitSides,
  wordPiece,
  type FilterNode,
  type ParenNode,
  type QualifierNode,
  type QueryNode,
  type SearchInPiece,
  type StructureProblemKind,
  type WordNode,
} from './query-tree.ts'
import { commaFormOf, orSuggestions, unnestedForm } from './suggestions.ts'
import type { Span } from './tokenize.ts'
import { distinct, type FilterGroup, type FilterToken } from './tokens.ts'

/** The plain filters, or one side of a group. */
export interface TokenPlace {
  tokens: Iterable<FilterToken>
  inGroup: boolean
}

export interface TaskQueryParse {
  filters: Set<FilterToken>
  groups: FilterGroup[]
  /** The stretches that are search text, in any order. */
  free: Span[]
  /** The positions of all characters that acted as operators. */
  operators: Set<number>
  problems: StructureProblem[]
  /**
   * Maps a filter to the set of tokens it stands with, by identity: plain filters share one place,
   * and each side of a group has its own. A qualifier that never became a filter has no entry.
   */
  places: Map<QualifierNode, TokenPlace>
  qualifiers: QualifierNode[]
  searchIns: SearchInPiece[]
}

/** An `AND` that stands between two operands. */
interface JoiningAnd {
  and: WordNode
  neighbours: QueryNode[]
}

/** Never fails: what can't take part in the structure becomes search text, and what is unfinished is set aside. */
export function parseGroupedTaskQuery(text: string, context: TaskQueryContext, strict: boolean): TaskQueryParse {
  const { top, qualifiers, searchIns } = buildQueryTree(text, context, strict)
  const parse: TaskQueryParse = {
    filters: new Set(),
    groups: [],
    free: [],
    operators: new Set(),
    problems: [],
    places: new Map(),
    qualifiers,
    searchIns,
  }
  // Holds the live set, so filters added later also show up through places handed out earlier.
  const plainPlace: TokenPlace = { tokens: parse.filters, inGroup: false }
  const problemAt = (kind: StructureProblemKind, { from, to }: Span): StructureProblem => ({ kind, from, to })

  function markOperators(spans: readonly Span[]): void {
    for (const { from, to } of spans) for (let at = from; at < to; at++) parse.operators.add(at)
  }

  function addPlain(node: FilterNode): void {
    for (const token of node.tokens) parse.filters.add(token)
    parse.places.set(node, plainPlace)
  }

  // Reads a node as if it had no structure. Filters still apply, while parentheses, operators and
  // words become search text. A pending qualifier is left out altogether.
  function readPlainly(node: QueryNode): void {
    if (isFilter(node)) addPlain(node)
    else if (node.kind === 'paren') {
      // The carried pieces are operators of groups dissolved into this one; they have no node of
      // their own left and would otherwise vanish from the search text.
      parse.free.push(parenPiece(node.from), ...node.carried)
      node.children.forEach(readPlainly)
      if (node.closeFrom !== undefined) parse.free.push(parenPiece(node.closeFrom))
    } else if (node.kind === 'close') parse.free.push(parenPiece(node.from))
    else if (node.kind !== 'qualifier' || !node.pending) parse.free.push(wordPiece(node))
  }

  function recordGroup(sides: readonly FilterNode[][], operators: readonly Span[]): void {
    const group = sides.map((side) => {
      const place = { tokens: distinct(side.flatMap(({ tokens }) => tokens)), inGroup: true }
      for (const qualifier of side) parse.places.set(qualifier, place)
      return place.tokens
    })
    parse.groups.push(group)
    markOperators(operators)
  }

  /** Answers the list without the `AND`s that act; the others have become text. */
  function readAnds(list: readonly QueryNode[], { isAtEnd, isTop }: { isAtEnd: boolean; isTop: boolean }) {
    // Neighbours are looked up among the live nodes, but replacements are applied to the full list
    // at the end, so the nodes in between are kept.
    const live = liveNodes(list)
    const joining: JoiningAnd[] = []
    const replaced = new Map<QueryNode, QueryNode[]>()
    let run: { problem: StructureProblem; joined: FilterNode[] } | undefined
    for (const [index, and] of live.entries()) {
      if (and.kind !== 'and') continue
      const [left, right] = [live[index - 1], live[index + 1]]
      const becomeText = (flagged: boolean) => replaced.set(and, [{ ...and, kind: 'text', flagged }])
      // Wanted filters with one key are alternatives, so an `AND` between them can't be honoured.
      // `repo:a AND repo:b AND repo:c` gives one problem that reaches from the first filter to the
      // last.
      if (isFilter(left) && isFilter(right) && left.key === right.key && !left.excludes && !right.excludes) {
        if (run?.joined.at(-1) !== left) {
          run = { problem: problemAt('andSameKey', left), joined: [left] }
          parse.problems.push(run.problem)
        }
        run.joined.push(right)
        // The problem is already in `parse.problems`; changing it in place widens the reported
        // stretch.
        Object.assign(run.problem, { to: right.to, commaForm: commaFormOf(text, run.joined) })
        becomeText(true)
      } else if (isOperand(left) && isOperand(right)) {
        joining.push({ and, neighbours: [left!, right!] })
        // Filters that stand side by side must all hold anyway, so the word can go. Whether it
        // counts as an operator is decided by the caller.
        replaced.set(and, [])
      } else if (!strict && isAtEnd && isOperand(left) && (!right || isEmptyOpening(right))) replaced.set(and, [])
      else {
        // In strict mode, and for a mixed pair at the top level, the `AND` is reported; elsewhere
        // it becomes text without a problem.
        const isDangling = (strict && isDanglingPair(left, right)) || (isTop && isMixedPair(left, right))
        if (isDangling) parse.problems.push(problemAt('andDangling', and))
        becomeText(isDangling)
      }
    }
    return { nodes: list.flatMap((node) => replaced.get(node) ?? node), joining }
  }

  // Works from the inside out, so a group is judged only after its own children have been
  // dissolved. The qualifiers of a simple group move up into the parent, and its operators are
  // kept in `carried` in case the parent is later read as text.
  function dissolveSimpleGroups(paren: ParenNode): void {
    const children = paren.children.flatMap((child) => {
      if (child.kind !== 'paren') return child
      dissolveSimpleGroups(child)
      if (!isSimpleGroup(child)) return child
      paren.carried.push(...operatorPieces(child))
      return child.children.filter(({ kind }) => kind === 'qualifier')
    })
    const { nodes, joining } = readAnds(children, { isAtEnd: paren.closeFrom === undefined, isTop: false })
    paren.children = nodes
    paren.carried.push(...joining.map(({ and }) => wordPiece(and)))
  }

  /** An `OR` or a `)` that lacks what belongs to it. */
  function findMisplaced(nodes: readonly QueryNode[], node: QueryNode): StructureProblem[] {
    const index = nodes.indexOf(node)
    const [left, right] = [nodes[index - 1], nodes[index + 1]]
    if (node.kind === 'or' && (isDanglingPair(left, right) || isMixedPair(left, right)))
      return [problemAt('orDangling', node)]
    return node.kind === 'close' && isOperand(left) ? [problemAt('parenUnmatched', node)] : []
  }

  /** Answers whether it was flagged. */
  function readParen(paren: ParenNode): boolean {
    // A `drop` is neither applied nor turned into text. Parentheses without structure are read
    // plainly and don't count as flagged.
    const analysis = isStructured(paren) ? analyseGroup(text, paren, strict) : undefined
    if (analysis?.kind === 'group') recordGroup(analysis.sides, analysis.operators)
    else if (analysis?.kind !== 'drop') readPlainly(paren)
    if (analysis?.kind === 'flagged') parse.problems.push(...analysis.problems)
    return analysis?.kind === 'flagged'
  }

  // All or nothing: a group is recorded only when every side is acceptable. Otherwise the result
  // is `typing` for something unfinished, or `flagged` when the text is read plainly with an
  // explanation.
  function readTopLevelOr(nodes: readonly QueryNode[], ors: readonly QueryNode[]): 'accepted' | 'typing' | 'flagged' {
    const written = splitSides(nodes, (node) => ors.includes(node))
    const problems: StructureProblem[] = []
    // A node flagged earlier already has its problem, so `reported` keeps the general
    // `orNeedsParens` from being added to it.
    const marks = new Set<'drop' | 'reported' | 'unacceptable'>(nodes.some(isFlagged) ? ['reported'] : [])
    const operators: Span[] = [...ors]

    const sides = written.map((side) => {
      problems.push(
        ...side.flatMap((node) => (node.kind === 'or' || node.kind === 'close' ? findMisplaced(nodes, node) : [])),
      )
      const [only] = side
      if (side.length === 1 && only?.kind === 'paren') {
        const classified = classifySide(only, strict)
        if (classified.kind === 'side') {
          operators.push(...operatorPieces(only))
          return classified.qualifiers
        }
        if (classified.kind === 'problem') {
          const unnested = classified.problem === 'parenTooDeep' && unnestedForm(text, only, 'side')
          problems.push({ ...problemAt(classified.problem, only), ...(unnested && { unnested }) })
        } else marks.add(classified.kind)
      } else if (hasOneKey(side)) return side as FilterNode[]
      // Looks into the parentheses of a longer side only for a more precise explanation; the side
      // is refused either way.
      for (const node of side.length > 1 ? side.filter(isStructured) : []) {
        const analysis = analyseGroup(text, node as ParenNode, strict)
        if (analysis.kind !== 'flagged') continue
        problems.push(...analysis.problems)
        marks.add('reported')
      }
      marks.add('unacceptable')
      return []
    })

    if (!marks.has('unacceptable')) {
      recordGroup(sides, operators)
      return 'accepted'
    }
    const isUnexplained = problems.length === 0 && !marks.has('reported')
    if (isUnexplained && marks.has('drop')) {
      written.flat().forEach(readBesideUnfinishedOr)
      return 'typing'
    }
    if (isUnexplained) {
      // Nothing more specific was found, so the problem covers everything from the first node to
      // the last and offers rewritten forms.
      const whole = { from: nodes[0]!.from, to: nodes.at(-1)!.to }
      problems.push({ ...problemAt('orNeedsParens', whole), ...orSuggestions(text, written, false) })
    }
    parse.problems.push(...problems)
    nodes.forEach(readPlainly)
    return 'flagged'
  }

  // While a side is unfinished, a complete one in parentheses already applies as plain filters,
  // and a dropped one is passed over in silence.
  function readBesideUnfinishedOr(node: QueryNode): void {
    if (node.kind !== 'paren') return readPlainly(node)
    const classified = classifySide(node, strict)
    if (classified.kind === 'side') classified.qualifiers.forEach(addPlain)
    else if (classified.kind !== 'drop') readParen(node)
  }

  /** What the person has begun at the end of the text and not finished. */
  function withoutUnfinishedEnd(live: QueryNode[]): QueryNode[] {
    const last = live.at(-1)
    const isOpen = last?.kind === 'paren' && last.closeFrom === undefined
    // Analysed without `strict`, so an opening that merely lacks its end is set aside, while one
    // with a real mistake stays and is reported.
    const isBegun =
      isOpen && (isEmptyOpening(last) || isStructured(last)) && analyseGroup(text, last, false).kind !== 'flagged'
    const rest = isBegun ? live.slice(0, -1) : live
    // Runs after the parenthesis is cut off, because that may leave an `OR` at the end. `repo:a
    // OR` is read as `repo:a`.
    return rest.at(-1)?.kind === 'or' && isOperand(rest.at(-2)) ? rest.slice(0, -1) : rest
  }

  for (const node of top) if (node.kind === 'paren') dissolveSimpleGroups(node)
  const live = liveNodes(top)
  const { nodes, joining } = readAnds(strict ? live : withoutUnfinishedEnd(live), { isAtEnd: true, isTop: true })
  const ors = nodes.filter(
    ({ kind }, index) => kind === 'or' && isOperand(nodes[index - 1]) && isOperand(nodes[index + 1]),
  )
  const flagged = new Set<QueryNode>()
  const outcome = ors.length > 0 ? readTopLevelOr(nodes, ors) : 'accepted'
  // With an `OR` in effect, `readTopLevelOr` has read the nodes already; a second pass would
  // record their text twice.
  for (const node of ors.length > 0 ? [] : nodes) {
    if (node.kind === 'or' || node.kind === 'close') parse.problems.push(...findMisplaced(nodes, node))
    if (node.kind !== 'paren') readPlainly(node)
    else if (readParen(node)) flagged.add(node)
  }
  // Comes last because an `AND` counts as an operator only if both neighbours kept their
  // structure. Beside flagged parentheses it becomes search text, and while an `OR` is being typed
  // it is neither.
  for (const { and, neighbours } of outcome === 'typing' ? [] : joining) {
    if (outcome === 'flagged' || neighbours.some((node) => flagged.has(node))) parse.free.push(wordPiece(and))
    else markOperators([and])
  }
  return parse
}
