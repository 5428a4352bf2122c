import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { isOnlyCopy } from '#ui/tasks/resources/actions/partition-resources.ts'

/** One request for a change of several resources: a `hold` can be undone for a while. */
export type WriteStep = { ids: string[] } & ({ hold: 'removed' } | { apply: 'archived' | 'removed' })

export interface RemovalParts {
  /** What goes from the disk or the database for good. */
  deleted: TaskResourceRecord[]
  /** What only leaves the task. */
  removed: TaskResourceRecord[]
  /** The task has no way to hold them back. */
  immediate: TaskResourceRecord[]
  /** The task would find them again by a branch of its own, so they are set aside. */
  setAside: TaskResourceRecord[]
}

export function partitionRemoval(
  resources: readonly TaskResourceRecord[],
  isFoundAgain: (resource: TaskResourceRecord) => boolean,
): RemovalParts {
  const parts: RemovalParts = { deleted: [], removed: [], immediate: [], setAside: [] }
  for (const resource of resources) {
    if (resource.kind === 'worktree') parts.immediate.push(resource)
    else if (isFoundAgain(resource)) parts.setAside.push(resource)
    else parts[isOnlyCopy(resource) ? 'deleted' : 'removed'].push(resource)
  }
  return parts
}

const idsOf = (resources: readonly TaskResourceRecord[]) => resources.map(({ id }) => id)

export const removalSteps = ({ deleted, removed, immediate, setAside }: RemovalParts): WriteStep[] => [
  { hold: 'removed', ids: idsOf([...deleted, ...removed]) },
  { apply: 'removed', ids: idsOf(immediate) },
  { apply: 'archived', ids: idsOf(setAside) },
]
