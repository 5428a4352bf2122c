/*
 * Builds a tree of nodes from a query's tokens, with parentheses as the inner nodes, and answers
 * questions about those nodes. `buildQueryTree` comes first and keeps spans into the text; `in:`
 * terms go to a list of their own, and qualifiers stand both in the tree and in a flat list. The
 * predicates then tell filters, pending terms, text and gaps apart for a node or a pair of
 * neighbours, and `classifySide` uses them to judge one parenthesis as a side of an OR.
 */
import type { TaskQueryContext } from './context.ts'
import { isPendingQualifier, qualifierTokens, resolveSearchIn } from './resolve.ts'
import { tokenizeTaskQuery, type QualifierToken, type SearchInToken, type Span } from './tokenize.ts'
import { groupKeyOf, isExclusion, type FilterToken, type SearchSource } from './tokens.ts'

export interface QualifierNode extends Span {
  kind: 'qualifier'
  /** The resolved filters; undefined when the term can't be resolved. */
  tokens: FilterToken[] | undefined
  /**
   * Taken from the first resolved filter, so it is undefined whenever `tokens` is.
   */
  key: string | undefined
  excludes: boolean
  pending: boolean
  /** The parsed qualifier; undefined when its quote never closes. */
  piece: QualifierToken | undefined
}

export interface ParenNode extends Span {
  kind: 'paren'
  /**
   * Undefined while nothing closes the parenthesis; `to` is then the end of the text.
   */
  closeFrom: number | undefined
  children: QueryNode[]
  /** What is left of the groups that were dissolved in it, and its accepted `AND`s. */
  carried: Span[]
}

/** `close`: a parenthesis that closes nothing. `flagged`: a problem was raised for it. */
export interface WordNode extends Span {
  kind: 'text' | 'or' | 'and' | 'close'
  flagged?: boolean
}

export type QueryNode = QualifierNode | ParenNode | WordNode

export interface SearchInPiece {
  piece: SearchInToken
  sources: SearchSource[] | undefined
  inGroup: boolean
  /** Where the `OR`s right before and behind it begin. */
  orsBeside: number[]
}

/** Deeper ones are read as text: no group nests that far, and the walks over the tree are recursive. */
const maxDepth = 64

export function buildQueryTree(text: string, context: TaskQueryContext, strict: boolean) {
  const top: QueryNode[] = []
  const open: ParenNode[] = []
  const qualifiers: QualifierNode[] = []
  const searchIns: SearchInPiece[] = []
  const tokens = [...tokenizeTaskQuery(text, context, true, strict)]
  // Looks at the stack on each call, so a node lands in the innermost parenthesis open at that
  // moment, or at the top.
  const append = (node: QueryNode) => (open.at(-1)?.children ?? top).push(node)

  for (const [index, token] of tokens.entries()) {
    const { from, to } = token
    if (token.kind === 'in') {
      const resolved = resolveSearchIn(token, context)
      if (resolved.kind === 'text') append({ kind: 'text', from, to })
      // Neighbouring `in:` terms are skipped, so a row of them shares the operators around it. For
      // the `in:` term in `repo:a OR in:x OR repo:b` the result is 7 and 15.
      const isOther = ({ kind }: { kind: string }) => kind !== 'in'
      const beside = [tokens.slice(0, index).findLast(isOther), tokens.slice(index).find(isOther)]
      const orsBeside = beside.flatMap((each) => (each?.kind === 'or' ? each.from : []))
      const sources = resolved.kind === 'sources' ? resolved.sources : undefined
      searchIns.push({ piece: token, sources, inGroup: open.length > 0, orsBeside })
    } else if (token.kind === 'qualifier' || token.kind === 'unclosed') {
      const piece = token.kind === 'qualifier' ? token : undefined
      // An unclosed quote counts as pending whatever `strict` says. A pending qualifier is not
      // resolved, so it has no filters and no key.
      const pending = !piece || isPendingQualifier(piece, strict)
      const resolved = pending ? undefined : qualifierTokens(piece, context)
      const first = resolved?.[0]
      // A presence word can turn the sign round, so the resolved filter decides; the typed minus
      // counts only where nothing resolved.
      const excludes = first ? isExclusion(first) : token.head.exclude
      qualifiers.push({
        kind: 'qualifier',
        from,
        to,
        tokens: resolved,
        key: first && groupKeyOf(first),
        excludes,
        pending,
        piece,
      })
      // The very object from the flat list, so a change to it shows in the tree too.
      append(qualifiers.at(-1)!)
    } else if (token.kind === 'open' && open.length < maxDepth) {
      // Appended while still open; the matching `close` later sets `closeFrom` and the real `to`
      // on this same object.
      const paren: ParenNode = { kind: 'paren', from, to: text.length, closeFrom: undefined, children: [], carried: [] }
      append(paren)
      open.push(paren)
    } else if (token.kind === 'close' && open.length > 0) {
      Object.assign(open.pop()!, { closeFrom: from, to })
    } else {
      append({ kind: token.kind === 'free' || token.kind === 'open' ? 'text' : token.kind, from, to })
    }
  }
  return { top, qualifiers, searchIns }
}

type Neighbour = QueryNode | undefined
export type FilterNode = QualifierNode & { tokens: FilterToken[] }

export const isFilter = (node: Neighbour): node is FilterNode => node?.kind === 'qualifier' && node.tokens !== undefined
export const isPending = (node: QueryNode): boolean => node.kind === 'qualifier' && node.pending
export const isFlagged = (node: QueryNode): boolean => node.kind === 'text' && node.flagged === true
export const liveNodes = (nodes: readonly QueryNode[]): QueryNode[] => nodes.filter((node) => !isPending(node))

/**
 * A qualifier inside is enough, even one that is pending or can't be resolved. `(some words)` has
 * no structure, but `(some (repo:a))` has, through its inner parenthesis.
 */
export const isStructured = (node: Neighbour): boolean =>
  node?.kind === 'paren' &&
  node.children.some((child) => child.kind === 'qualifier' || child.kind === 'or' || isStructured(child))

export const isOperand = (node: Neighbour): boolean => isFilter(node) || isStructured(node)

/** Just opened, and nothing in it yet. */
export const isEmptyOpening = (node: Neighbour): boolean =>
  node?.kind === 'paren' && node.closeFrom === undefined && liveNodes(node.children).length === 0

/**
 * Having no neighbour counts as a gap, so the ends of a list need no case of their own.
 */
const isGap = (node: Neighbour) =>
  !node || node.kind === 'or' || node.kind === 'and' || node.kind === 'close' || isEmptyOpening(node)

/**
 * Flagged text is left out, since its problem was raised already. A qualifier that is complete but
 * can't be resolved counts as text.
 */
function isTextLike(node: Neighbour): boolean {
  if (node?.kind === 'text') return !node.flagged
  if (node?.kind === 'qualifier') return !node.tokens && !node.pending
  return node?.kind === 'paren' && !isStructured(node)
}

/**
 * Holds in either order, when exactly one of the two is an operand and the other passes the test:
 * `repo:a` beside an `OR` is dangling, beside a plain word mixed, beside another filter neither.
 */
const isOperandBeside = (isOther: (node: Neighbour) => boolean) => (left: Neighbour, right: Neighbour) =>
  isOperand(left) !== isOperand(right) && isOther(isOperand(left) ? right : left)

export const isDanglingPair = isOperandBeside(isGap)
export const isMixedPair = isOperandBeside(isTextLike)

/**
 * True for an empty list. The cast holds because `every` begins with the first node and stops
 * there if that is no filter.
 */
export const hasOneKey = (nodes: readonly QueryNode[]): boolean =>
  nodes.every((node) => isFilter(node) && node.key === (nodes[0] as QualifierNode).key)

/** `(repo:a OR repo:b)`, which says the same as its qualifiers side by side. */
export function isSimpleGroup({ children }: ParenNode): boolean {
  const live = liveNodes(children)
  const filters = live.filter(isFilter)
  // Filters and `OR`s must take turns, with a filter at both ends: the three live nodes of `repo:a
  // OR repo:b` pass, the two of `repo:a OR` don't.
  const alternates =
    live.length % 2 === 1 && live.every((node, index) => (index % 2 === 0 ? isFilter(node) : node.kind === 'or'))
  // An exclusion is accepted only as the group's single filter: `(-repo:a)` passes, `(-repo:a OR
  // -repo:b)` doesn't.
  return alternates && hasOneKey(filters) && (filters.length === 1 || !filters.some(({ excludes }) => excludes))
}

export function splitSides(
  nodes: readonly QueryNode[],
  isDivider = (node: QueryNode) => node.kind === 'or',
): QueryNode[][] {
  // Starts with one side, so an empty list gives one empty side. A divider at the edge leaves an
  // empty side as well: `OR repo:a` gives `[]` and then the side with the filter.
  const sides: QueryNode[][] = [[]]
  for (const node of nodes) {
    if (isDivider(node)) sides.push([])
    else sides.at(-1)!.push(node)
  }
  return sides
}

export const parenPiece = (from: number): Span => ({ from, to: from + 1 })
export const wordPiece = ({ from, to }: Span): Span => ({ from, to })

/** A parenthesis's own characters and words, without what stands between them. */
export const operatorPieces = (paren: ParenNode): Span[] => [
  parenPiece(paren.from),
  ...paren.carried,
  ...paren.children.filter(({ kind }) => kind === 'or').map(wordPiece),
  ...(paren.closeFrom === undefined ? [] : [parenPiece(paren.closeFrom)]),
]

export type StructureProblemKind =
  | 'orNeedsParens'
  | 'orSideNeedsParens'
  | 'orDangling'
  | 'parenUnmatched'
  | 'parenTooDeep'
  | 'textInGroup'
  | 'andSameKey'
  | 'andDangling'

/** `drop`: it is still being typed. `reported`: a problem inside it has its record already. */
export type SideClass =
  | { kind: 'side'; qualifiers: FilterNode[] }
  | { kind: 'drop' | 'reported' }
  | { kind: 'problem'; problem: StructureProblemKind }

/** What a parenthesis is that stands as a side of an OR, or inside one. */
export function classifySide(paren: ParenNode, strict: boolean): SideClass {
  const problem = (kind: StructureProblemKind): SideClass => ({ kind: 'problem', problem: kind })
  const live = liveNodes(paren.children)
  const isOpen = paren.closeFrom === undefined
  if (strict && isOpen) return problem('parenUnmatched')
  // Read loosely, an open `(` or a parenthesis with only pending terms is dropped, while a closed
  // `()` is dangling. Read strictly, what gets here is closed, and having nothing live in it is a
  // problem.
  if (live.length === 0)
    return !strict && (isOpen || paren.children.length > 0) ? { kind: 'drop' } : problem('orDangling')
  // An `OR` is accepted only in a simple group: `(repo:a OR repo:b)` becomes one side with two
  // filters.
  if (live.some(({ kind }) => kind === 'paren' || (kind === 'or' && !isSimpleGroup(paren))))
    return problem('parenTooDeep')
  // Has to come before the next check, which would raise a second problem for the same flagged
  // text.
  if (live.some(isFlagged)) return { kind: 'reported' }
  if (live.some((node) => !isFilter(node) && node.kind !== 'or')) return problem('textInGroup')
  return { kind: 'side', qualifiers: live.filter(isFilter) }
}
