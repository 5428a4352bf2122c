/*
 * Brings filter tokens into a form that one segment can use. Each token is renamed if it is a
 * legacy one, then checked against the segment's facets, and pairs that contradict each other are
 * removed last. Groups pass through the same steps side by side.
 */
import type { TodoScopeKind } from './context.ts'
import { distinct, oppositeOf, readToken, type FilterGroup, type FilterToken } from './tokens.ts'
import { findFacet, noValue, type QuerySegment } from './vocabulary.ts'

const renamedEverywhere = { 'liveSession:live': 'session:live', 'liveSession:none': '!session:live' }
const renamedOnTodo = new Map(
  Object.entries({
    ...renamedEverywhere,
    'linked:unlinked': '!linked:current',
    'linked:linked': 'linked:current',
    '!linked:linked': '!linked:current',
  }),
)
const renamedElsewhere = new Map(
  Object.entries({
    ...renamedEverywhere,
    'linked:unlinked': '!linked:linked',
    'activity:none': '!session:has',
    '!activity:none': 'session:has',
  }),
)

/** Saved views hold tokens of earlier versions. */
const renameLegacyToken = (token: FilterToken, segment: QuerySegment): FilterToken =>
  (segment === 'todo' ? renamedOnTodo : renamedElsewhere).get(token) ?? token

function belongsTo(token: FilterToken, segment: QuerySegment, todoScope: TodoScopeKind): boolean {
  const read = readToken(token)
  const definition = read && findFacet(segment, read.facet)
  // A scope must be present exactly when the facet is scoped.
  if (!definition || (read.scope !== undefined) !== (definition.scoped ?? false)) return false
  // Every item that is related to the person has a role.
  if (read.value === noValue.role && todoScope === 'related') return false
  if (read.mode === 'exact') return definition.words?.includes(read.value) ?? true
  // Typed prefixes and names suit only facets without a fixed word list, and never `agent`.
  return !definition.words && read.facet !== 'agent' && read.value !== ''
}

/** Keeps what the segment can filter by. A token and its opposite both go. */
export function normalizeFilterTokens(
  tokens: readonly FilterToken[],
  segment: QuerySegment,
  todoScope: TodoScopeKind = 'related',
): FilterToken[] {
  const kept = distinct(
    tokens.map((token) => renameLegacyToken(token, segment)).filter((token) => belongsTo(token, segment, todoScope)),
  )
  return kept.filter((token) => !kept.includes(oppositeOf(token)))
}

/**
 * Emptied sides must go: as an alternative, an empty side would match every row.
 */
export const normalizeFilterGroups = (
  groups: readonly FilterGroup[],
  segment: QuerySegment,
  todoScope: TodoScopeKind,
): FilterGroup[] =>
  groups
    .map((group) =>
      group.map((side) => normalizeFilterTokens(side, segment, todoScope)).filter((side) => side.length > 0),
    )
    .filter((group) => group.length > 0)
