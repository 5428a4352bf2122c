/*
 * Explains where a query text was not taken as written. It parses the text with
 * `parseGroupedTaskQuery` and collects problems from the qualifiers, the `SearchInPiece`s, the
 * structure and filters that silently act as alternatives. Qualifiers are judged in the place the
 * parser gave them, and their values against the names in the context. Where the context lacks the
 * groups or repos, their names aren't judged at all. The parse is only read, never changed.
 */
import { isSameText } from '#common/text/compare-text.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { StructureProblem } from './analyse-group.ts'
import type { TaskQueryContext } from './context.ts'
import { readIdQuery } from './id-query.ts'
import { parseGroupedTaskQuery, type TaskQueryParse, type TokenPlace } from './parse-grouped.ts'
import { isFilter, type QualifierNode, type SearchInPiece } from './query-tree.ts'
import type { ReadOptions } from './read-query.ts'
import { renderFilterTokens } from './render.ts'
import {
  resolveFacetValue,
  resolvePresenceWord,
  resolveSearchIn,
  wordsOf,
  type PresenceProblemKind,
} from './resolve.ts'
import { orForm } from './suggestions.ts'
import type { QualifierToken, Span } from './tokenize.ts'
import { distinct, oppositeOf, readToken, type MatchMode } from './tokens.ts'
import { providerOfScope, todoFields, type PresenceKind } from './vocabulary.ts'

export interface SearchInProblem extends Span {
  kind: 'inNegated' | 'inUnknownSource' | 'inOnTodo' | 'inInGroup'
  /**
   * The word that wasn't recognised for `inUnknownSource`, otherwise the whole stretch as written.
   */
  value: string
}

/** `contradiction`: a filter stands beside its opposite, and both are left out. */
export interface QualifierProblem extends Span {
  kind:
    | PresenceProblemKind
    | 'unknownWord'
    | 'presenceNeverKnown'
    | 'unknownRepo'
    | 'unknownGroup'
    | 'contradiction'
    | 'groupDropped'
  value: string
  facet?: string | undefined
  provider?: ProviderId
}

export type TaskQueryProblem = StructureProblem | SearchInProblem | QualifierProblem

/** The places where the parser had to bend the text. */
export function taskQueryProblems(
  text: string,
  context: TaskQueryContext,
  { strict = false }: ReadOptions = {},
): TaskQueryProblem[] {
  // `strict` must match the reading that the problems are shown for, since it decides whether an
  // unfinished end is reported or set aside.
  const parse = parseGroupedTaskQuery(text, context, strict)
  return [
    ...parse.qualifiers.flatMap((node) =>
      node.pending ? [] : qualifierProblems(node, parse.places.get(node), context),
    ),
    ...parse.searchIns.flatMap((piece) => searchInProblem(text, piece, context) ?? []),
    ...parse.problems,
    ...implicitSameKeyProblems(text, parse),
  ]
}

type Finding = Omit<QualifierProblem, keyof Span>

/**
 * A conflict hides the findings about the value, as the filter is left out anyway. Both halves of
 * a pair are reported, each at its own position.
 */
function qualifierProblems(
  { from, to, tokens = [], piece }: QualifierNode,
  place: TokenPlace | undefined,
  context: TaskQueryContext,
): QualifierProblem[] {
  // A qualifier without a place can't conflict with anything, but its value is still checked.
  const placed = [...(place?.tokens ?? [])]
  // Only tokens of the same place are compared, so opposites on two sides of a group are no
  // conflict.
  const conflicts = tokens
    .filter((token) => placed.includes(oppositeOf(token)))
    .map((token): Finding => ({
      kind: place?.inGroup ? 'groupDropped' : 'contradiction',
      value: renderFilterTokens([token.replace(/^!/, '')], context, false)![0] ?? token,
      facet: readToken(token)?.facet,
    }))
  return (conflicts.length > 0 ? conflicts : valueFindings(piece!, context)).map((finding) => ({
    ...finding,
    from,
    to,
  }))
}

function presenceFindings(kind: PresenceKind, word: string, { segment }: TaskQueryContext): Finding[] {
  const resolved = resolvePresenceWord(kind, word, false, segment)
  const value = word.trim()
  if (resolved.problem) return [{ kind: resolved.problem, value }]
  const provider = providerOfScope(resolved.scope)
  // The word is valid, but the provider it is scoped to doesn't report this field, so the filter
  // could never be answered.
  return provider && !todoFields.get(resolved.facet)!.isReportedBy(provider)
    ? [{ kind: 'presenceNeverKnown', value, facet: resolved.facet, provider }]
    : []
}

/**
 * Presence words come first, then facets with a word list, then groups and repos by name. Values
 * of other facets are never questioned.
 */
function valueFindings(
  { head: { entry }, value, quoted, parts }: QualifierToken,
  context: TaskQueryContext,
): Finding[] {
  if (entry.presence) return presenceFindings(entry.presence, value, context)
  const { facet } = entry
  if (wordsOf(entry, context)) {
    // A value that was split into parts counts as known here without a look at the single parts.
    const isKnown = parts || resolveFacetValue(entry, value, quoted, context)
    // The id of a session looks like a filter on sessions.
    return isKnown || readIdQuery(`${entry.head}:${value}`) ? [] : [{ kind: 'unknownWord', value: value.trim(), facet }]
  }
  const { taskGroups, repoNames, repoAliases } = context
  // Checks each part on its own, so in `repo:a,b` with only `b` unknown there is one finding, for
  // `b`. Parts that don't resolve are skipped.
  const unknown = (kind: Finding['kind'], isKnown: (value: string, mode: MatchMode) => boolean) =>
    (parts ?? [{ value, quoted }])
      .map((part) => resolveFacetValue(entry, part.value, part.quoted, context))
      .flatMap((resolved) =>
        resolved && !isKnown(resolved.value, resolved.mode) ? { kind, value: resolved.value, facet } : [],
      )
  if (facet === 'taskGroup' && taskGroups) {
    const names = taskGroups.map(({ name }) => name.trim().toLowerCase())
    // An exact value passes unchecked, a name must equal a group's name, and a prefix must begin
    // one: `web` is fine if there is a group `Website`.
    return unknown(
      'unknownGroup',
      (typed, mode) =>
        mode === 'exact' ||
        names.some((name) => (mode === 'name' ? isSameText(name, typed) : name.startsWith(typed.toLowerCase()))),
    )
  }
  if (facet === 'repo' && repoNames) {
    const names = [...repoNames.values(), ...[...(repoAliases?.values() ?? [])].flat()]
    // A prefix is never reported. An exact value must be a known repo id, and a typed name must
    // equal a repo's name or alias.
    return unknown(
      'unknownRepo',
      (typed, mode) =>
        mode === 'prefix' || (mode === 'exact' ? repoNames.has(typed) : names.some((name) => isSameText(name, typed))),
    )
  }
  return []
}

function searchInProblem(
  text: string,
  { piece, inGroup }: SearchInPiece,
  context: TaskQueryContext,
): SearchInProblem | undefined {
  const { from, to } = piece
  const problem = (kind: SearchInProblem['kind'], value = text.slice(from, to)) => ({ kind, from, to, value })
  const resolved = resolveSearchIn(piece, context)
  // Still being typed, so there is nothing to report yet.
  if (resolved.kind === 'pending') return undefined
  if (resolved.kind === 'text')
    return resolved.unknownWord === undefined ? problem('inNegated') : problem('inUnknownSource', resolved.unknownWord)
  if (resolved.kind === 'unapplied') return problem('inOnTodo')
  return inGroup ? problem('inInGroup') : undefined
}

/** `has:session session:live` looks like both, and means either. */
function implicitSameKeyProblems(
  text: string,
  { qualifiers, places, problems, operators }: TaskQueryParse,
): StructureProblem[] {
  const placed = qualifiers.filter(isFilter).filter((node) => places.has(node) && !node.excludes)
  // Places are compared by identity, which keeps the sides of a group apart; within a place,
  // filters with one key are alternatives.
  const sets = [...Map.groupBy(placed, (node) => places.get(node)).values()].flatMap((ofPlace) => [
    ...Map.groupBy(ofPlace, ({ key }) => key).values(),
  ])
  return sets.flatMap((set) => {
    const presences = set.filter(({ piece }) => piece!.head.entry.presence)
    const presenceTokens = distinct(presences.flatMap(({ tokens }) => tokens))
    // Repeating one presence filter is harmless, so a set of presences alone needs two different
    // tokens. A presence beside another kind of filter with the same key is reported at once.
    if (presenceTokens.length === 0 || (presences.length === set.length && presenceTokens.length < 2)) return []
    const [from, to] = [set[0]!.from, set.at(-1)!.to]
    // An `AND` written between these filters has already been reported for at least this stretch.
    const isReported = problems.some(
      (problem) => problem.kind === 'andSameKey' && problem.from <= from && problem.to >= to,
    )
    // A written `OR` makes the alternative explicit, and one such pair clears the whole set. The
    // word must have acted as an operator: if a filter ends at 11 and ` OR ` follows, position 11
    // + 1 = 12 must be among the operators.
    const isJoinedByOr = set.some((node) => {
      const next = qualifiers[qualifiers.indexOf(node) + 1]
      const or = next && set.some((other) => other === next) ? text.slice(node.to, next.from).indexOf('OR') : -1
      return or >= 0 && operators.has(node.to + or)
    })
    return isReported || isJoinedByOr ? [] : { kind: 'andSameKey', from, to, commaForm: orForm(text, set) }
  })
}
