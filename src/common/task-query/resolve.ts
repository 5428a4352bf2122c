/*
 * Gives meaning to parsed qualifiers and `in:` terms by looking their words up in the vocabulary
 * and among the names in the context. `qualifierTokens` turns a qualifier into stored filters
 * through `resolvePresenceWord` or `resolveFacetValue`; an undefined result or a `problem` means
 * that the words can't be applied. Callers should ask `isPendingQualifier` first, as
 * `buildQueryTree` does, since a half-typed value would be resolved like any other.
 */
import type { TaskQueryContext } from './context.ts'
import type { QualifierToken, SearchInToken } from './tokenize.ts'
import { distinct, orderSources, writeToken, type FilterToken, type MatchMode, type SearchSource } from './tokens.ts'
import { isSameText } from '#common/text/compare-text.ts'
import {
  providerOfScope,
  todoFields,
  vocabularies,
  type FacetDefinition,
  type HeadEntry,
  type PresenceKind,
  type QuerySegment,
} from './vocabulary.ts'

const idForm = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

/**
 * Undefined means that the facet has no fixed list, and its values go on to the later rules of
 * `resolveFacetValue`.
 */
export const wordsOf = ({ facet, words }: FacetDefinition, context: TaskQueryContext): readonly string[] | undefined =>
  facet === 'agent' ? context.agentIds : words

export type PresenceProblemKind = 'unknownState' | 'unknownAbsence' | 'unknownTodoAbsence' | 'unscopedAbsence'
export type ResolvedPresence =
  | { facet: string; stored: string; scope?: string; token: FilterToken; problem?: undefined }
  | { problem: PresenceProblemKind }

export function resolvePresenceWord(
  kind: PresenceKind,
  typed: string,
  exclude: boolean,
  segment: QuerySegment,
): ResolvedPresence {
  if (segment === 'todo') return resolveTodoPresence(kind, typed.trim(), exclude)
  // `has` and `no` share one table; only the sign worked out below tells them apart.
  const words = vocabularies[segment][kind === 'is' ? 'is' : 'no']
  const word = typed.trim().toLowerCase()
  // An own-property check, so that a typed `constructor` doesn't find what the object inherits.
  if (!Object.hasOwn(words, word)) return { problem: kind === 'is' ? 'unknownState' : 'unknownAbsence' }
  const { facet, value, says } = words[word]!
  // A minus and `no` cancel out, so `-no:x` is positive. The filter excludes where this differs
  // from what the word says: `has:x` with a word that says `no` excludes the stored value.
  const isPositive = (kind !== 'no') !== exclude
  return {
    facet,
    stored: value,
    token: writeToken({ facet, value, mode: 'exact', exclude: isPositive !== (says === 'has') }),
  }
}

function resolveTodoPresence(kind: PresenceKind, word: string, exclude: boolean): ResolvedPresence {
  // Splits `name@scope`. A word that doesn't fit the form leaves the name empty and the scope
  // undefined, which ends in a problem below.
  const [, name = '', scope] = /^([^@]*)(?:@([^\s:^=]+))?$/.exec(word) ?? []
  const facet = name.toLowerCase()
  const field = todoFields.get(facet)
  if (kind === 'is' || !field) return { problem: 'unknownTodoAbsence' }
  if (!scope || !providerOfScope(scope)) return { problem: 'unscopedAbsence' }
  const value = kind === 'no' ? field.none : field.some
  return { facet, scope, stored: value, token: writeToken({ facet, scope, value, mode: 'exact', exclude }) }
}

/**
 * The order decides: presence words, fixed lists and as-typed values come first, then known ids
 * and milestone names, and only then does it matter whether the text was quoted.
 */
export function resolveFacetValue(
  entry: HeadEntry,
  text: string,
  quoted: boolean,
  context: TaskQueryContext,
): { mode: MatchMode; value: string } | undefined {
  const trimmed = text.trim()
  const exact = (value: string | undefined) => (value === undefined ? undefined : { mode: 'exact' as const, value })
  if (!trimmed) return undefined
  if (entry.presence) {
    const resolved = resolvePresenceWord(entry.presence, text, false, context.segment)
    return resolved.problem ? undefined : exact(resolved.stored)
  }
  const { facet } = entry
  const words = wordsOf(entry, context)
  // Returns the list's own spelling, not the typed one. While the agents are still loading, an
  // unlisted agent is kept as typed instead of failing.
  if (words)
    return exact(
      words.find((word) => isSameText(word, trimmed)) ??
        (facet === 'agent' && context.agentsLoading ? text : undefined),
    )
  if (entry.asTyped) return exact(text)
  if (facet === 'task' && idForm.test(trimmed)) return exact(trimmed.toLowerCase())
  const milestone =
    facet === 'milestone' ? context.milestoneNames?.find((name) => isSameText(name, trimmed)) : undefined
  if (milestone) return exact(milestone)
  // Bare text that nothing above recognised counts as the beginning of a value, and is kept
  // untrimmed.
  if (!quoted) return { mode: 'prefix', value: text }

  const byName = { mode: 'name' as const, value: trimmed }
  if (facet === 'taskGroup') {
    // Only a single match is pinned to its id. With no match, or two groups of the same name, the
    // filter keeps the name.
    const named = context.taskGroups?.filter(({ id, name }) => id === trimmed || isSameText(name.trim(), trimmed)) ?? []
    return named.length === 1 ? exact(named[0]!.id) : byName
  }
  if (facet === 'repo' && context.segment === 'tasks') {
    // An id that the context knows, or text in the form of an id, is taken exactly; other quoted
    // text is a repository's name.
    return context.repoNames?.has(trimmed) || idForm.test(trimmed) ? exact(trimmed) : byName
  }
  return facet === 'task' ? byName : exact(text)
}

/** The filters of a qualifier, one for each value that resolves; undefined when no value does. */
export function qualifierTokens(
  { head, parts, value, quoted }: QualifierToken,
  context: TaskQueryContext,
): FilterToken[] | undefined {
  const { entry, exclude, scope } = head
  // A presence qualifier takes its value whole; `parts` is not looked at.
  if (entry.presence) {
    const resolved = resolvePresenceWord(entry.presence, value, exclude, context.segment)
    return resolved.problem ? undefined : [resolved.token]
  }
  // Values that don't resolve drop out, while the others in the same list stay.
  const tokens = (parts ?? [{ value, quoted }]).flatMap((part) => {
    const resolved = resolveFacetValue(entry, part.value, part.quoted, context)
    return resolved ? writeToken({ facet: entry.facet, scope, exclude, ...resolved }) : []
  })
  return tokens.length > 0 ? distinct(tokens) : undefined
}

/** A qualifier that is still being written adds nothing, and is no problem. A strict reader gets no more text, and so waits for none. */
export const isPendingQualifier = ({ value, pending }: QualifierToken, strict: boolean): boolean =>
  !strict && (pending || value.trim() === '')

export type ResolvedSearchIn =
  | { kind: 'pending' | 'unapplied' }
  | { kind: 'text'; unknownWord?: string }
  | { kind: 'sources'; sources: SearchSource[] }

export function resolveSearchIn(
  { parts, pending, negated }: SearchInToken,
  { segment }: TaskQueryContext,
): ResolvedSearchIn {
  if (pending || parts.length === 0) return { kind: 'pending' }
  if (negated) return { kind: 'text' }
  const words = parts.map(({ value }) => value.trim())
  // One unknown word turns the entire term into text, even beside known ones.
  const unknownWord = words.find((word) => !vocabularies[segment].sources.some((source) => isSameText(source, word)))
  if (unknownWord !== undefined) return { kind: 'text', unknownWord }
  return segment === 'todo'
    ? { kind: 'unapplied' }
    : { kind: 'sources', sources: orderSources(words.map((word) => word.toLowerCase())) }
}
