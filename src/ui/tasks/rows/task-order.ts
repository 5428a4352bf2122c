import type { TaskBucket, TaskRow } from '#common/attention/task-rows.ts'
import type { TaskOrderKeys } from '#common/tasks/organising.ts'
import { compareText } from '#common/text/compare-text.ts'

export const taskSortModes = ['smart', 'updated', 'created', 'name', 'manual'] as const
export type TaskSortMode = (typeof taskSortModes)[number]

type Order = (one: TaskRow, other: TaskRow) => number

/** What needs the person, and then what they may come back to. Buckets that are missing come last. */
const smartClasses: readonly TaskBucket[] = [
  'needs-attention',
  'unread',
  'running',
  'important',
  'not-started',
  'recent',
]

const byId: Order = (one, other) => compareText(one.id, other.id)
const byActivity: Order = (one, other) => compareText(other.sortStamp, one.sortStamp) || byId(one, other)
const byCreation: Order = (one, other) => compareText(other.task.createdAt, one.task.createdAt) || byId(one, other)

const noKeys: TaskOrderKeys = {}

/** Tasks that nobody has put anywhere come first, the newest on top. */
const byHand =
  (keys: TaskOrderKeys): Order =>
  (one, other) => {
    const [own, theirs] = [keys[one.id], keys[other.id]]
    if (own === undefined || theirs === undefined) {
      return Number(theirs === undefined) - Number(own === undefined) || byCreation(one, other)
    }
    return compareText(own, theirs) || byId(one, other)
  }

/** `keys`: the order into which the person has put the tasks. */
export function taskRowComparator(mode: TaskSortMode, keys = noKeys): Order {
  switch (mode) {
    case 'smart': {
      const classOf = ({ bucket }: TaskRow) => {
        const index = smartClasses.indexOf(bucket)
        return index < 0 ? smartClasses.length : index
      }
      return (one, other) => classOf(one) - classOf(other) || byActivity(one, other)
    }
    case 'updated':
      return byActivity
    case 'created':
      return byCreation
    case 'name':
      return (one, other) => one.task.name.localeCompare(other.task.name) || byCreation(one, other)
    case 'manual':
      return byHand(keys)
  }
}
