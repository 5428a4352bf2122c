/*
 * Converts between a saved view's JSON and a filter state. Reading normalizes the stored tokens
 * and gives search sources to task views only; writing puts the filter fields back beside the
 * view's other ones. Groups are tied to the plain filters by a signature, so reading and writing
 * must compute it over the same stored list.
 */
import { listOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import type { TaskQueryContext } from './context.ts'
import { normalizeFilterGroups, normalizeFilterTokens } from './normalize.ts'
import { distinct, orderSources, readToken, writeToken, type FilterToken, type TaskFilterState } from './tokens.ts'

/** A version that knows no groups changes the filters alone; the groups that it leaves behind are not meant any more. */
const signatureOf = (filters: readonly FilterToken[]) => JSON.stringify(distinct(filters).sort())

/** A view may hold a repository's name where its id belongs. */
function withRepositoryName(token: FilterToken, { repoNames }: TaskQueryContext): FilterToken {
  const read = readToken(token)!
  const isName =
    read.facet === 'repo' &&
    read.mode === 'exact' &&
    repoNames &&
    !repoNames.has(read.value) &&
    [...repoNames.values()].includes(read.value)
  return isName ? writeToken({ ...read, mode: 'name' }) : token
}

export function readViewFilterState(
  { type, state }: { type: 'tasks' | 'todo'; state: JsonRecord },
  context: TaskQueryContext,
): TaskFilterState {
  const todoScope = state.todoScope === 'everything' ? 'everything' : 'related'
  // Rewriting a token to a name can make it equal to another one, so duplicates are removed after
  // the mapping.
  const mapped = (tokens: FilterToken[]) =>
    type === 'tasks' ? distinct(tokens.map((token) => withRepositoryName(token, context))) : tokens
  // The signature is compared with the filters as stored, before they are normalized, because that
  // is what was signed. One filter more or less changes it, and the groups are then ignored.
  const filters = textsOf(state.filters)
  const stored =
    state.anyOfBase === signatureOf(filters) ? listOf(state.anyOf).map((group) => listOf(group).map(textsOf)) : []
  const anyOf = normalizeFilterGroups(stored, type, todoScope).map((group) => group.map(mapped))
  const searchIn = type === 'tasks' ? orderSources(listOf(state.searchIn)) : []
  return {
    filters: mapped(normalizeFilterTokens(filters, type, todoScope)),
    q: typeof state.q === 'string' ? state.q.trim() : '',
    ...(anyOf.length > 0 && { anyOf }),
    ...(searchIn.length > 0 && { searchIn }),
  }
}

export function writeViewFilterState(
  viewState: JsonRecord,
  { filters, anyOf = [], q, searchIn = [] }: TaskFilterState,
): JsonRecord {
  // The old filter fields have to go first: an emptied one isn't written below, and would
  // otherwise survive from the earlier state.
  const filterFields = new Set(['filters', 'anyOf', 'anyOfBase', 'q', 'searchIn'])
  return {
    ...Object.fromEntries(Object.entries(viewState).filter(([field]) => !filterFields.has(field))),
    ...(filters.length > 0 && { filters }),
    ...(anyOf.length > 0 && { anyOf, anyOfBase: signatureOf(filters) }),
    ...(q.trim() && { q: q.trim() }),
    ...(searchIn.length > 0 && { searchIn }),
  }
}
