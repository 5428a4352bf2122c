import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'

interface PartitionOptions {
  action: 'archive' | 'remove'
  /** The ids of the folders in which somebody works. */
  foldersInUse: ReadonlySet<string>
}

export interface SkippedResource {
  resource: TaskResourceRecord
  reason: 'worktree' | 'prompt-note' | 'folder-in-use'
}

export interface ResourcePartition {
  act: TaskResourceRecord[]
  /** The worktrees, which have a dialog of their own. */
  worktrees: TaskResourceRecord[]
  skipped: SkippedResource[]
  /** What the task has the only copy of, among `act`. */
  lostForGood: TaskResourceRecord[]
  lossless: TaskResourceRecord[]
}

/** The task begins with it, so it can be neither archived nor removed. */
export const isPromptNote = (resource: TaskResourceRecord): boolean =>
  resource.kind === 'note' && resource.origin === 'prompt'

/** What goes with its removal from the task. */
export const isOnlyCopy = (resource: TaskResourceRecord): boolean =>
  resource.kind === 'note' || (resource.kind === 'file' && resource.owned)

/** What of a selection can be archived or removed, and why the rest stays. */
export function partitionResourcesForAction(
  resources: readonly TaskResourceRecord[],
  { action, foldersInUse }: PartitionOptions,
): ResourcePartition {
  const parts: ResourcePartition = { act: [], worktrees: [], skipped: [], lostForGood: [], lossless: [] }
  for (const resource of resources) {
    const { kind, id } = resource
    if (kind === 'worktree' && action === 'remove') parts.worktrees.push(resource)
    else if (kind === 'worktree') parts.skipped.push({ resource, reason: 'worktree' })
    else if (isPromptNote(resource)) parts.skipped.push({ resource, reason: 'prompt-note' })
    else if (kind === 'folder' && foldersInUse.has(id)) parts.skipped.push({ resource, reason: 'folder-in-use' })
    else {
      parts.act.push(resource)
      if (action === 'remove') parts[isOnlyCopy(resource) ? 'lostForGood' : 'lossless'].push(resource)
    }
  }
  return parts
}
