/*
 * Puts items into the sections of the dashboard and names those sections. groupDashboardItems
 * sorts the items, gives each a key for the chosen grouping and lays down the order of the keys.
 * itemSectionLabel turns such a key into words, so it needs the same grouping that made the key.
 * Absent values have keys of their own, which need an entry in specialLabels to be readable.
 */
import { isProviderId, providerNames } from '#common/providers/provider-ids.ts'
import { noValue } from '#common/task-query/vocabulary.ts'
import type { PullRequestStatus } from '#common/tasks/link-status.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { sectionsByKey, type DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import type { PullRequestReviewState } from '#ui/work/items/review-state.ts'
import type { ItemSortMode } from '#ui/dashboard/page/dashboard-search.ts'
import { reviewLabels } from '#ui/providers/previews/preview-parts.tsx'
import {
  ageOfItem,
  attentionOfItem,
  itemAges,
  itemAttentions,
  itemPriorities,
  itemRoles,
  milestoneKeyOf,
  milestoneNotApplicable,
  milestoneOfItem,
  priorityOfItem,
  roleOfItem,
  unknownMilestone,
  type ItemAge,
  type ItemPriority,
  type ItemRole,
} from './item-facts.ts'
import { itemComparator } from './item-order.ts'
import { isProviderItem, type TodoItem } from './todo-item.ts'

export const itemGroupings = [
  'role',
  'attention',
  'type',
  'repository',
  'provider',
  'status',
  'assignee',
  'priority',
  'age',
  'milestone',
  'none',
] as const
export type ItemGroupBy = (typeof itemGroupings)[number]

/**
 * Spelled as in item-filter.ts. If only one of them changes, this group's key is no longer the
 * value that the filter gives such items.
 */
const noAttention = '__no-attention__'
const noAssignee = '__no-assignee__'
const everything = '__all__'
/** Sessions have none of what items are grouped by, so they keep to themselves. */
export const looseKeys = { session: '__session__', 'resumable-session': '__resumable-session__' } as const
/**
 * Serves both as the end of the section order and as the keys to keep out of its alphabetical
 * part.
 */
const looseOrder: readonly string[] = Object.values(looseKeys)

function keyOfItem(item: DashboardItem, groupBy: ItemGroupBy, now: number): string {
  switch (groupBy) {
    case 'role':
      return roleOfItem(item) ?? noValue.role
    case 'attention':
      return attentionOfItem(item) ?? noAttention
    case 'type':
      return item.kind
    case 'repository':
      return item.repo ?? noValue.repo
    case 'provider':
      return item.provider
    case 'status':
      return item.statusToken
    case 'assignee':
      return item.assignee ?? noAssignee
    case 'priority':
      return priorityOfItem(item)
    case 'age':
      return ageOfItem(item, now)
    case 'milestone':
      return milestoneKeyOf(item)
    case 'none':
      return everything
  }
}

/** Milestones by their due date. Items without one come last. */
function milestoneOrder(items: readonly TodoItem[]): string[] {
  const found = items.filter(isProviderItem).flatMap((item) => milestoneOfItem(item) ?? [])
  // Dates are compared as text, and `9999` sorts behind the years in use, so milestones without a
  // due date follow the dated ones.
  const dueOf = ({ dueDate }: { dueDate?: string }) => dueDate ?? '9999'
  // Two repositories may each have a `v1`. The Set keeps the first it meets, so the title stands
  // where its earliest due date puts it.
  return [
    ...new Set(
      found
        .toSorted((one, other) => dueOf(one).localeCompare(dueOf(other)) || one.title.localeCompare(other.title))
        .map(({ title }) => title),
    ),
    noValue.milestone,
    unknownMilestone,
    milestoneNotApplicable,
  ]
}

/**
 * Groupings that are absent here, such as status or assignee, have no order known beforehand;
 * groupDashboardItems sorts their keys by name.
 */
const fixedOrders: Partial<Record<ItemGroupBy, readonly string[]>> = {
  role: [...itemRoles, noValue.role],
  attention: [...itemAttentions, noAttention],
  type: ['pr', 'issue'],
  priority: itemPriorities,
  age: itemAges,
}

export function groupDashboardItems(
  items: readonly TodoItem[],
  groupBy: ItemGroupBy,
  sort: ItemSortMode,
  now: number,
): DashboardSection<TodoItem>[] {
  const known = groupBy === 'milestone' ? milestoneOrder(items) : (fixedOrders[groupBy] ?? [])
  const keyOf = (item: TodoItem) => (isProviderItem(item) ? keyOfItem(item, groupBy, now) : looseKeys[item.kind])
  // Keys with a fixed place are left out, or they would be listed twice. By status, where none is
  // fixed, `closed` comes before `open` and sessions come last.
  const others = [...new Set(items.map(keyOf))].filter((key) => !known.includes(key) && !looseOrder.includes(key))
  const order = [...known, ...others.toSorted((one, other) => one.localeCompare(other)), ...looseOrder]
  // The items are sorted before they are grouped, so that each section can take them in that
  // order.
  return sectionsByKey(items.toSorted(itemComparator(sort)), (item) => [keyOf(item)], { order })
}

export const roleLabels: Record<ItemRole, PlainMessageKey> = {
  reviewer: 'dashboard.preview.role.reviewer',
  assignee: 'dashboard.preview.relationship.assigned',
  author: 'dashboard.preview.role.author',
  mentioned: 'dashboard.preview.relationship.mentioned',
}

const specialLabels: Partial<Record<string, PlainMessageKey>> = {
  [looseKeys.session]: 'home.sessions',
  [looseKeys['resumable-session']]: 'dashboard.type.resumableSession',
  [noValue.role]: 'dashboard.role.none',
  [noAttention]: 'dashboard.attention.none',
  [noValue.repo]: 'dashboard.group.noRepo',
  [noAssignee]: 'dashboard.group.noAssignee',
  [noValue.milestone]: 'dashboard.group.noMilestone',
  [unknownMilestone]: 'dashboard.group.milestoneUnknown',
  [milestoneNotApplicable]: 'dashboard.group.milestoneNotApplicable',
  [everything]: 'dashboard.groupBy.none',
}

/** The states that hosts share. A tracker's have names of their own. */
const statusWords = new Map<string, PullRequestStatus>([
  ['open', 'open'],
  ['opened', 'open'],
  ['draft', 'draft'],
  ['merged', 'merged'],
  ['closed', 'closed'],
])

export function itemStatusText(t: Translator, token: string): string {
  // `open` and `opened` give the same text. A word that isn't in the map is shown just as the
  // tracker spells it.
  const known = statusWords.get(token)
  return known ? t(`taskDetail.pr.${known}`) : token
}

/** What people read above a group of items. */
export function itemSectionLabel(t: Translator, groupBy: ItemGroupBy, key: string): string {
  // Has to come before the switch: `__no-role__` is no key of roleLabels, and the casts below
  // would hide that from the type checker.
  const special = specialLabels[key]
  if (special) return t(special)
  switch (groupBy) {
    case 'role':
      return t(roleLabels[key as ItemRole])
    case 'attention':
      return t(reviewLabels[key as PullRequestReviewState])
    case 'priority':
      return t(`dashboard.priority.${key as ItemPriority}`)
    case 'age':
      return t(`dashboard.age.${key as ItemAge}`)
    case 'provider':
      return isProviderId(key) ? providerNames[key] : key
    case 'type':
      return t(key === 'pr' ? 'dashboard.type.pr' : 'dashboard.type.issue')
    case 'status':
      return itemStatusText(t, key)
    default:
      // Repositories, assignees and milestones are headed by their own names. Grouping by `none`
      // doesn't get this far, as its `__all__` key is answered above.
      return key
  }
}
