import type { ItemSortMode } from '#ui/dashboard/page/dashboard-search.ts'
import type { TodoItem } from './todo-item.ts'

type Order = (one: TodoItem, other: TodoItem) => number

const compare = (one: string, other: string) => Number(one > other) - Number(one < other)
const byId: Order = (one, other) => compare(one.id, other.id)
const byUpdate: Order = (one, other) => compare(other.updatedAt, one.updatedAt) || byId(one, other)
const referenceOf = (item: TodoItem) => ('ref' in item ? item.ref : '')
const isPullRequest = ({ kind }: TodoItem) => Number(kind === 'pr')

const orders: Record<ItemSortMode, Order> = {
  updated: byUpdate,
  created: (one, other) => compare(other.createdAt, one.createdAt) || byUpdate(one, other),
  name: (one, other) => one.title.localeCompare(other.title) || byUpdate(one, other),
  id: (one, other) =>
    referenceOf(one).localeCompare(referenceOf(other), undefined, { numeric: true }) || byUpdate(one, other),
  type: (one, other) => isPullRequest(other) - isPullRequest(one) || byUpdate(one, other),
}

export const itemComparator = (mode: ItemSortMode): Order => orders[mode]
