/*
 * Translates what a tab keeps between its stored JSON and the dashboard's search, in both
 * directions, and works out which tab an address means. Stored state goes through
 * readDashboardTabState, which drops what it can't use; the way back to a search and the test for
 * a graph tab both build on that reading. Filter groups travel with a fingerprint of the filters
 * they were made for, and reading drops them when the two no longer match. An absent field stands
 * for the default, so blank text and empty filter lists are left out.
 */
import { isRecord, recordOf, type JsonRecord } from '#common/json/read.ts'
import { normalizeFilterGroups, normalizeFilterTokens } from '#common/task-query/normalize.ts'
import { distinct, mergeFilterGroups, type FilterGroup, type FilterToken } from '#common/task-query/tokens.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { KeptGraphOptions } from '#ui/session/graph/graph-settings.ts'
import { taskGroupings } from '../model/grouping/task-sections.ts'
import { taskSortModes } from '#ui/tasks/rows/task-order.ts'
import {
  itemSortModes,
  parseDashboardSearch,
  readFilterGroups,
  type DashboardLayout,
  type DashboardSearch,
  type DashboardSegment,
  type SortMode,
} from '../page/dashboard-search.ts'

export type TabType = DashboardView['type']

const graphSessions = ['active', 'ended', 'all'] as const
const graphSwitches = ['groupTools', 'autoZoom', 'followTree', 'zoomOnResize'] as const

/** What a tab keeps. What is absent is as the dashboard has it by itself. */
export interface DashboardTabState {
  view?: DashboardLayout
  groupBy?: string
  groupsTogether?: true
  sort?: SortMode
  filters?: FilterToken[]
  anyOf?: FilterGroup[]
  /** The filters with which the groups were made. Others mean that they hold no longer. */
  anyOfBase?: string
  q?: string
  searchIn?: DashboardSearch['searchIn']
  todoScope?: 'everything'
  todoRepos?: string[]
  todoWindowDays?: number
  graph?: KeptGraphOptions
}

/**
 * Stands in for an absent view when two states are compared, so a tab that says 'rows' equals one
 * that says nothing.
 */
export const defaultLayout: DashboardLayout = 'rows'

/**
 * Order and repeats don't count: ['b', 'a', 'b'] and ['a', 'b'] give the same text, and absent
 * filters give that of an empty list. Stored groups are kept or dropped by this text, so making it
 * in another way would lose those already stored.
 */
const fingerprintOf = (filters: readonly FilterToken[] = []) => JSON.stringify(distinct(filters).sort())

/** Task groups can stand around a grouping of their tasks, but not around themselves. */
export const allowsTogether = (groupBy: string | undefined): boolean =>
  groupBy === undefined || taskGroupings.some((name) => name === groupBy)

export function dashboardTabStateFromSearch(search: DashboardSearch): DashboardTabState {
  const { seg, view, groupBy, sort, together, filters, anyOf, q, searchIn, scope, repos, days } = search
  const text = q?.trim()
  return {
    ...(view && { view }),
    ...(groupBy && { groupBy }),
    ...(sort && { sort }),
    ...(together && allowsTogether(groupBy) && { groupsTogether: true }),
    ...(filters?.length && { filters }),
    ...(anyOf?.length && { anyOf, anyOfBase: fingerprintOf(filters) }),
    ...(text && { q: text }),
    ...(seg === 'todo'
      ? {
          ...(scope && { todoScope: scope }),
          ...(repos && { todoRepos: repos }),
          ...(days && { todoWindowDays: days }),
        }
      : searchIn && { searchIn }),
  }
}

/** Fields that say something only together. */
const joinedFields: readonly (readonly (keyof DashboardTabState)[])[] = [
  ['filters', 'anyOf', 'anyOfBase'],
  ['groupBy', 'groupsTogether'],
]

/** What the person has changed; null where a field goes. */
export function changesOfTab(before: DashboardTabState, next: DashboardTabState): JsonRecord {
  // Names come from both sides, so that a field which next lacks is noticed too and comes out as
  // null.
  const names = new Set([...Object.keys(before), ...Object.keys(next)] as (keyof DashboardTabState)[])
  const changed = [...names].filter((name) => JSON.stringify(before[name]) !== JSON.stringify(next[name]))
  // A change to one joined field brings its partners along: if just filters differs, anyOf and
  // anyOfBase are sent as well. Names that come up twice collapse in Object.fromEntries.
  const fields = changed.flatMap((name) => joinedFields.find((joined) => joined.includes(name)) ?? [name])
  return Object.fromEntries(fields.map((name) => [name, next[name] ?? null]))
}

/** A list of to-dos is always rows. */
const layoutFor = (type: TabType, view: DashboardLayout | undefined) =>
  type === 'todo' && view !== 'rows' ? undefined : view

export function readDashboardTabState(type: TabType, stored: unknown): DashboardTabState {
  if (!isRecord(stored)) return {}
  // The to-do names are mapped after the spread, so that they win over any scope, repos or days in
  // the stored record.
  const search = parseDashboardSearch({
    ...stored,
    scope: stored.todoScope,
    repos: stored.todoRepos,
    days: stored.todoWindowDays,
  })
  const { q, searchIn, groupBy, scope, repos, days } = search
  const view = layoutFor(type, search.view)
  // A sort mode that isn't in the list for this type of tab is dropped.
  const sort = (type === 'todo' ? itemSortModes : taskSortModes).find((mode) => mode === search.sort)
  const segment = type
  // If the filters went from ['a'] to ['b'] while the base still describes ['a'], the groups go
  // and the filters stay.
  const groups = stored.anyOfBase === fingerprintOf(search.filters) ? readFilterGroups(stored.anyOf) : []
  const merged = mergeFilterGroups(
    normalizeFilterTokens(search.filters ?? [], segment, scope ?? 'related'),
    normalizeFilterGroups(groups, segment, scope ?? 'related'),
  )
  const filters = merged.filters
  const anyOf = merged.anyOf ?? []
  const text = q?.trim()
  const graph = readAgentGraphOptions(stored.graph)
  // The fingerprint is taken anew from the merged filters, because normalizing and merging can
  // alter those that the stored base described.
  return {
    ...(view && { view }),
    ...(groupBy && { groupBy }),
    ...(stored.groupsTogether === true && type === 'tasks' && allowsTogether(groupBy) && { groupsTogether: true }),
    ...(sort && { sort }),
    ...(filters.length > 0 && { filters }),
    ...(anyOf.length > 0 && { anyOf, anyOfBase: fingerprintOf(filters) }),
    ...(text && { q: text }),
    ...(type === 'todo'
      ? {
          ...(scope && { todoScope: scope }),
          ...(repos && { todoRepos: repos }),
          ...(days && { todoWindowDays: days }),
        }
      : {
          ...(searchIn && { searchIn }),
          ...(Object.keys(graph).length > 0 && { graph }),
        }),
  }
}

/**
 * Each option is checked by itself, so a bad one is dropped without losing the others. Anything
 * that isn't a record gives no options.
 */
export function readAgentGraphOptions(stored: unknown): KeptGraphOptions {
  const { depth, orientation, sessions, liveOnly, ...switches } = recordOf(stored) ?? {}
  // Whole numbers from 1 to 5 pass; 0, 6, 2.5 and the text '3' don't.
  const isDepth = Number.isInteger(depth) && (depth as number) >= 1 && (depth as number) <= 5
  // A valid sessions name wins. Without one, liveOnly: false is read as 'all', and liveOnly: true
  // leaves the option absent.
  const shown = graphSessions.find((name) => name === sessions) ?? (liveOnly === false ? 'all' : undefined)
  return {
    ...(isDepth && { depth: depth as number }),
    ...((orientation === 'horizontal' || orientation === 'vertical') && { orientation }),
    ...(shown && { sessions: shown }),
    ...Object.fromEntries(
      graphSwitches.flatMap((name) => (typeof switches[name] === 'boolean' ? [[name, switches[name]]] : [])),
    ),
  }
}

export function dashboardSearchFromTab({
  id,
  type,
  state,
}: Pick<DashboardView, 'id' | 'type' | 'state'>): DashboardSearch {
  // The grid check below looks at the raw state instead, since the read one has no legacyGrid
  // field.
  const read = readDashboardTabState(type, state)
  const { view, groupBy, groupsTogether, sort, filters, anyOf, q, searchIn } = read
  const { todoScope, todoRepos, todoWindowDays } = read
  return {
    tab: id,
    seg: type,
    ...(view && { view }),
    ...((state.view === 'grid' || state.legacyGrid === true) && { legacyGrid: true }),
    ...(groupBy && { groupBy }),
    ...(groupsTogether && { together: true }),
    ...(sort && { sort }),
    ...(filters && { filters }),
    ...(anyOf && { anyOf }),
    ...(q && { q }),
    ...(searchIn && { searchIn }),
    ...(todoScope && { scope: todoScope }),
    ...(todoRepos && { repos: todoRepos }),
    ...(todoWindowDays && { days: todoWindowDays }),
  }
}

/** Whatever isn't part of the question which rows are shown, and how, doesn't tell two states apart. */
export function sameDashboardTabState(one: DashboardTabState, other: DashboardTabState): boolean {
  // The values stand at fixed places in an array, so the order of keys in a state doesn't matter,
  // but the order within filters or repos does. Absent lists equal empty ones, and '  a   b '
  // equals 'a b'.
  const keyOf = (state: DashboardTabState) => {
    const { view = defaultLayout, groupBy, groupsTogether, sort, todoScope, todoWindowDays } = state
    const { todoRepos = [], filters = [], searchIn = [], anyOf = [], q = '' } = state
    const text = q.trim().replace(/\s+/g, ' ')
    return [view, groupBy, groupsTogether, sort, todoScope, todoWindowDays, todoRepos, filters, searchIn, anyOf, text]
  }
  return JSON.stringify(keyOf(one)) === JSON.stringify(keyOf(other))
}

type Tab = Pick<DashboardView, 'id' | 'type' | 'state'>

export const showsGraph = ({ type, state }: Tab): boolean =>
  type === 'tasks' && readDashboardTabState(type, state).view === 'graph'

/** The tab that an address means. A deleted one gives its neighbour. */
export function resolveDashboardTab<Shown extends Tab>(
  { tab, viewId, seg = 'tasks' }: Pick<DashboardSearch, 'tab' | 'viewId'> & { seg?: DashboardSegment },
  tabs: readonly Shown[],
  lastTabByType: Partial<Record<TabType, string>> = {},
  previousOrder: readonly string[] = [],
): Shown | undefined {
  const find = (id: string | undefined) => (id === undefined ? undefined : tabs.find((each) => each.id === id))
  // The tab's own id goes before viewId; the neighbour is looked for when neither is among the
  // tabs.
  const named = find(tab) ?? find(viewId)
  if (named) return named
  const place = tab === undefined ? -1 : previousOrder.indexOf(tab)
  if (place >= 0) {
    // The tabs after the missing one come first, then those before it, nearest first. With a, b,
    // c, d and c gone, the order is d, b, a.
    const after = previousOrder.slice(place + 1)
    const before = previousOrder.slice(0, place).toReversed()
    const neighbour = [...after, ...before].map(find).find((each) => each !== undefined)
    if (neighbour) return neighbour
  }
  // The last used tasks tab counts here if it shows a graph; then comes the first graph tab, then
  // the first tab of any kind.
  if (seg === 'agent-graph') {
    const last = find(lastTabByType.tasks)
    return (last && showsGraph(last) ? last : undefined) ?? tabs.find(showsGraph) ?? tabs[0]
  }
  if (seg === 'tasks' || seg === 'todo') {
    const last = find(lastTabByType[seg])
    const ofType = tabs.filter(({ type }) => type === seg)
    // A tab without a graph is preferred, even over a last used one that shows a graph. That one
    // is still taken when its type has no plain tab.
    const plain = last && !showsGraph(last) ? last : ofType.find((each) => !showsGraph(each))
    return plain ?? last ?? ofType[0] ?? tabs[0]
  }
  return tabs[0]
}
