/*
 * Turns a typed search into sets of values under canonical operators. One pattern cuts the trimmed
 * query into terms, each an optional operator and a value; aliases are looked up in a table, and
 * bare words are sorted by their look. Mistakes are collected in any case but returned only on
 * request.
 */
import { isSha } from '#common/git/revisions.ts'

/** From what may be typed to what it means. */
const operators = {
  '=:': 'message:',
  'message:': 'message:',
  '-message:': '-message:',
  '@:': 'author:',
  'author:': 'author:',
  '#:': 'commit:',
  'commit:': 'commit:',
  '?:': 'file:',
  'file:': 'file:',
  '~:': 'change:',
  'change:': 'change:',
  'after:': 'after:',
  'since:': 'after:',
  'before:': 'before:',
  'until:': 'before:',
  'ref:': 'ref:',
} as const
type TypedOperator = keyof typeof operators
export type SearchOperator = (typeof operators)[TypedOperator]

export interface ParsedSearchQuery {
  /** A quoted value keeps its quotes. */
  operations: Map<SearchOperator, Set<string>>
  errors?: string[]
  /** Where operators stand in the trimmed query, for highlighting. */
  operatorRanges?: { start: number; end: number; operator: TypedOperator | '@me' }[]
}

/**
 * Escaped because `?:` holds a character with a meaning in patterns.
 */
const operatorPattern = Object.keys(operators).map((operator) => RegExp.escape(operator))
/**
 * At most one space may follow an operator, so `file:  x` gives an empty value and then a bare
 * `x`. An unclosed quote runs to the end.
 */
const term = new RegExp(`(?=\\S)(?:(${operatorPattern.join('|')}) ?)?("[^"]*"?|\\S*)`, 'g')

/** Reads what a person typed to search commits. */
export function parseSearchQuery({ query }: { query: string }, validate = false): ParsedSearchQuery {
  const operations: ParsedSearchQuery['operations'] = new Map()
  const operatorRanges: NonNullable<ParsedSearchQuery['operatorRanges']> = []
  const errors: string[] = []

  for (const { 1: word, 2: value = '', index: start } of query.trim().matchAll(term)) {
    const typed = word as TypedOperator | undefined
    const operator = typed ?? (value === '@me' ? value : undefined)
    if (operator) operatorRanges.push({ start, end: start + operator.length, operator })
    // Only a term with an operator can be empty, as the lookahead demands a character.
    if (!value) {
      errors.push(`'${typed}' requires a value`)
      continue
    }
    const key = typed ? operators[typed] : value === '@me' ? 'author:' : isSha(value) ? 'commit:' : 'message:'
    operations.set(key, (operations.get(key) ?? new Set<string>()).add(value))
  }
  if (operations.has('message:') && operations.has('-message:')) {
    errors.push("Cannot combine 'message:' and '-message:' in the same query")
  }
  return {
    operations,
    ...(validate && errors.length > 0 && { errors }),
    ...(operatorRanges.length > 0 && { operatorRanges }),
  }
}
