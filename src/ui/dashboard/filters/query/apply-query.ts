import type { TaskQueryContext } from '#common/task-query/context.ts'
import { parseTaskQuery } from '#common/task-query/parse-query.ts'
import { renderTaskQuery } from '#common/task-query/render.ts'
import {
  canonicalGroups,
  mergeFilterGroups,
  type FilterGroup,
  type FilterToken,
  type TaskFilterState,
} from '#common/task-query/tokens.ts'

/** `given` with what has changed from `before` to `after`. */
function applyChange<Value>(
  given: readonly Value[],
  before: readonly Value[],
  after: readonly Value[],
  keyOf: (value: Value) => unknown,
): Value[] {
  const keys = (values: readonly Value[]) => new Set(values.map(keyOf))
  const [known, wanted, kept] = [keys(before), keys(after), keys(given)]
  return [
    ...given.filter((value) => !known.has(keyOf(value)) || wanted.has(keyOf(value))),
    ...after.filter((value) => !known.has(keyOf(value)) && !kept.has(keyOf(value))),
  ]
}

const groupKey = (group: FilterGroup) => canonicalGroups([group])[0]

/**
 * The state of a query that somebody types. `base`: what the text was written from; conditions that a text can't say stay
 * then. Without one, the text says nothing of the plain filters.
 */
export function applyFilterQuery(
  text: string,
  given: readonly FilterToken[],
  context: TaskQueryContext,
  base?: readonly FilterToken[],
  baseGroups: readonly FilterGroup[] = [],
): TaskFilterState & { text: string } {
  const read = parseTaskQuery(text, base ?? [], context, baseGroups)
  let filters: readonly FilterToken[] = given
  let groups = read.anyOf ?? []
  if (base) {
    const written = renderTaskQuery({ filters: [...base], anyOf: [...baseGroups], q: '' }, context)
    const before = parseTaskQuery(written, base, context, baseGroups)
    filters = applyChange(given, before.filters, read.filters, (token) => token)
    groups = applyChange(baseGroups, before.anyOf ?? [], groups, groupKey)
  }
  const merged = groups.length > 0 ? mergeFilterGroups(filters, groups) : { filters: [...filters], anyOf: [] }
  const { q, searchIn } = read
  const state: TaskFilterState = {
    filters: merged.filters,
    ...(merged.anyOf.length > 0 && { anyOf: merged.anyOf }),
    q,
    ...(searchIn && { searchIn }),
  }
  return { ...state, text: renderTaskQuery(state, context) }
}
