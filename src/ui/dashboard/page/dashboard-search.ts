/*
 * Defines what a dashboard address can say and reads it from raw, possibly damaged values. The
 * constant lists serve both as types and as the check at run time, so a name added to one is
 * accepted by the parser too. Fields that fail their check are left out instead of being set to
 * undefined, and the pins are checked last, because they depend on which items were kept.
 */
import { finiteNumberOf, listOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import {
  orderSources,
  type FilterGroup,
  type FilterToken,
  type SearchSource,
  type TaskFilterState,
} from '#common/task-query/tokens.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'
import { taskSortModes, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'

export const dashboardSegments = ['tasks', 'todo', 'agent-graph', 'automations', 'insights'] as const
export type DashboardSegment = (typeof dashboardSegments)[number]
export const dashboardLayouts = ['rows', 'columns', 'graph'] as const
export type DashboardLayout = (typeof dashboardLayouts)[number]

export const itemSortModes = ['updated', 'created', 'name', 'id', 'type'] as const
export type ItemSortMode = (typeof itemSortModes)[number]
export type SortMode = TaskSortMode | ItemSortMode

/** What the dashboard shows, as its address says it. */
export interface DashboardSearch {
  seg?: DashboardSegment
  view?: DashboardLayout
  /** The address asked for a grid, as earlier ones did. */
  legacyGrid?: true
  q?: string
  /** What the words are looked for in. */
  searchIn?: SearchSource[]
  groupBy?: string
  /** Task groups outside, the grouping inside. */
  together?: true
  sort?: SortMode
  filters?: FilterToken[]
  anyOf?: FilterGroup[]
  scope?: 'everything'
  repos?: string[]
  days?: number
  tab?: string
  /** A tab that the address leads to, until it is settled. */
  viewId?: string
  /**
   * The active panel. Where only `items` is given, the last of those becomes active.
   */
  item?: string
  items?: string[]
  pinned?: string[]
  /**
   * While this is set, the address counts as showing no list, so no panels stand beside one.
   */
  session?: string
  section?: string
  period?: string
  insightsFilters?: string[]
}

export const mostOpenItems = 16

const isTrue = (value: unknown) => value === true || value === 'true'
/**
 * An empty list gives an object without the key, so spreading it adds nothing to the search.
 */
const unlessEmpty = <Name extends string, Value>(name: Name, list: readonly Value[]) =>
  (list.length > 0 ? { [name]: list } : {}) as { [Field in Name]?: Value[] }

/**
 * Empty sides go first, so that a group left with none goes too: [[["a"], []], [[]]] becomes
 * [[["a"]]].
 */
export const readFilterGroups = (value: unknown): FilterGroup[] =>
  listOf(value)
    .map((group) =>
      listOf(group)
        .map(textsOf)
        .filter((side) => side.length > 0),
    )
    .filter((group) => group.length > 0)

/** The items that are open beside the list, in their order. */
export const openItemsOf = ({ item, items = [] }: Pick<DashboardSearch, 'item' | 'items'>): string[] => [
  ...new Set([...items, ...(item ? [item] : [])]),
]

/** What is damaged is left out, field by field. */
export function parseDashboardSearch(raw: JsonRecord): DashboardSearch {
  const seg = dashboardSegments.find((name) => name === raw.seg)
  // A `grid` address becomes rows plus `legacyGrid`. That flag is read as well, because once
  // parsed, `view` says only `rows` and a second parse couldn't tell where it came from.
  const isGrid = raw.view === 'grid'
  const view = isGrid ? 'rows' : dashboardLayouts.find((name) => name === raw.view)
  const sort = [...taskSortModes, ...itemSortModes].find((mode) => mode === raw.sort)
  // Kept below only when above 0, so 0 or -3 leaves the field out.
  const days = finiteNumberOf(raw.days)
  const search: DashboardSearch = {
    ...(seg && { seg }),
    ...(view && { view }),
    ...((isGrid || isTrue(raw.legacyGrid)) && { legacyGrid: true }),
    ...pickTexts(raw, 'q', 'groupBy', 'tab', 'viewId', 'item', 'session', 'section', 'period'),
    ...unlessEmpty('searchIn', orderSources(listOf(raw.searchIn))),
    ...(isTrue(raw.together) && { together: true }),
    ...(sort && { sort }),
    ...(raw.scope === 'everything' && { scope: 'everything' }),
    ...unlessEmpty('filters', textsOf(raw.filters)),
    ...unlessEmpty('anyOf', readFilterGroups(raw.anyOf)),
    ...unlessEmpty('repos', textsOf(raw.repos)),
    ...(days !== undefined && days > 0 && { days }),
    ...unlessEmpty('insightsFilters', textsOf(raw.insightsFilters)),
    ...unlessEmpty('items', textsOf(raw.items).slice(0, mostOpenItems)),
  }
  const open = openItemsOf(search)
  // `items` was cut to 16 before this, so a pin whose item fell away goes with it.
  const pinned = textsOf(raw.pinned).filter((id) => open.includes(id))
  // At most 15 pins: with 16 items open, at least one is unpinned and can make room for the next.
  return { ...search, ...unlessEmpty('pinned', pinned.slice(0, mostOpenItems - 1)) }
}

/** What is empty leaves the address. */
export const toAddress = ({ q, searchIn, filters, anyOf }: Partial<TaskFilterState>) => ({
  q: q || undefined,
  searchIn: searchIn?.length ? searchIn : undefined,
  filters: filters?.length ? filters : undefined,
  anyOf: anyOf?.length ? anyOf : undefined,
})
