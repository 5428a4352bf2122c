/*
 * Compares two items for each sort mode. A tie falls through to the latest update, then the
 * reference, then the id, so items with different ids don't depend on the order they arrive in.
 */
import { compareText } from '#common/text/compare-text.ts'
import type { ItemSortMode } from '#ui/dashboard/page/dashboard-search.ts'
import type { TodoItem } from './todo-item.ts'

type Order = (one: TodoItem, other: TodoItem) => number

const { compare: compareNumbered } = new Intl.Collator(undefined, { numeric: true })
const referenceOf = (item: TodoItem) => ('ref' in item ? item.ref : '')
/** Higher numbers are newer. */
const byReference: Order = (one, other) =>
  compareNumbered(referenceOf(other), referenceOf(one)) || compareText(one.id, other.id)
const byUpdate: Order = (one, other) => compareText(other.updatedAt, one.updatedAt) || byReference(one, other)
const isPullRequest = ({ kind }: TodoItem) => Number(kind === 'pr')

const orders: Record<ItemSortMode, Order> = {
  updated: byUpdate,
  created: (one, other) => compareText(other.createdAt, one.createdAt) || byUpdate(one, other),
  name: (one, other) => one.title.localeCompare(other.title) || byUpdate(one, other),
  // The numeric collator puts `#9` before `#10`. This order rises, while byReference swaps its
  // arguments to put higher numbers first.
  id: (one, other) => compareNumbered(referenceOf(one), referenceOf(other)) || byUpdate(one, other),
  type: (one, other) => isPullRequest(other) - isPullRequest(one) || byUpdate(one, other),
}

export const itemComparator = (mode: ItemSortMode): Order => orders[mode]
