import type { TaskQueryContext } from './context.ts'
import { normalizeFilterGroups, normalizeFilterTokens } from './normalize.ts'
import { readTaskQuery, type ReadOptions } from './read-query.ts'
import { renderFilterGroup, renderFilterTokens } from './render.ts'
import {
  canonicalGroups,
  distinct,
  mergeFilterGroups,
  oppositeOf,
  orderSources,
  type FilterGroup,
  type FilterToken,
  type TaskFilterState,
} from './tokens.ts'

/** Menus write tokens that a text can say only roughly, or not at all. Editing the text must not lose them. */
function restoreUnsaidTokens(previous: readonly FilterToken[], context: TaskQueryContext) {
  const unsaid = new Set<FilterToken>()
  const restored = new Map<FilterToken, FilterToken>()
  const claim = (read: FilterToken, token: FilterToken) => {
    if (!previous.includes(read)) restored.set(read, restored.has(read) && restored.get(read) !== token ? read : token)
  }
  for (const token of distinct(previous)) {
    const [text] = renderFilterTokens([token], context, false)!
    const read = text && readTaskQuery(text, context).filters[0]
    if (!text) unsaid.add(token)
    if (!read || read === token) continue
    claim(read, token)
    // A minus typed in front of it means the same value.
    claim(oppositeOf(read), oppositeOf(token))
  }
  return { unsaid, restore: (token: FilterToken) => restored.get(token) ?? token }
}

/** The state of a text that was rendered from `previous` and `previousGroups`, and then edited. */
export function parseTaskQuery(
  text: string,
  previous: readonly FilterToken[],
  context: TaskQueryContext,
  previousGroups: readonly FilterGroup[] = [],
  options: ReadOptions = {},
): TaskFilterState {
  const { segment, todoScope } = context
  const { anyOf: readGroups = [], ...read } = readTaskQuery(text, context, options)
  const { unsaid, restore } = restoreUnsaidTokens([...previous, ...previousGroups.flat(2)], context)
  const carried = previousGroups.filter((group) => renderFilterGroup(group, context) === undefined)
  const groups = [...readGroups.map((group) => group.map((side) => side.map(restore))), ...carried]
  const { filters, anyOf } = mergeFilterGroups(
    normalizeFilterTokens(
      [...read.filters.map(restore), ...previous.filter((token) => unsaid.has(token))],
      segment,
      todoScope,
    ),
    normalizeFilterGroups(groups, segment, todoScope),
  )
  return { ...read, filters, ...(anyOf.length > 0 && { anyOf }) }
}

/** Equal for equal states, however their tokens were ordered or grouped. */
export function taskFilterStateKey({ filters: given, anyOf: groups = [], q, searchIn = [] }: TaskFilterState): string {
  const { filters, anyOf } = mergeFilterGroups(given, groups)
  return JSON.stringify([
    filters.sort(),
    q.trim().replace(/\s+/g, ' '),
    ...(anyOf.length > 0 ? [canonicalGroups(anyOf)] : []),
    ...(searchIn.length > 0 ? [{ in: orderSources(searchIn) }] : []),
  ])
}
