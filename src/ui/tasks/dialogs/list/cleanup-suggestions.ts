/*
 * Finds the resources of a task that are merged, closed or missing, and proposes what to do with
 * them. Each rule is tried on the live resources and gives at most one suggestion, in the order of
 * the rules.
 */
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'

export interface CleanupSuggestion {
  key: 'archive-merged' | 'archive-closed' | 'remove-missing'
  group: 'pr' | 'issue' | 'file' | 'location'
  ids: string[]
  action: 'archive' | 'remove'
}

type Rule = Omit<CleanupSuggestion, 'ids'> & { fits: (resource: TaskResourceRecord) => boolean }

/**
 * `remove-missing` stands here twice, so only key and group together tell suggestions apart.
 */
const rules: readonly Rule[] = [
  {
    key: 'archive-merged',
    group: 'pr',
    action: 'archive',
    // A pull request closed without a merge does not fit.
    fits: (resource) =>
      resource.kind === 'link' &&
      resource.linkKind === 'pr' &&
      pullRequestStatus({ state: resource.status, draft: resource.draft, merged: resource.merged }) === 'merged',
  },
  {
    key: 'archive-closed',
    group: 'issue',
    action: 'archive',
    fits: (resource) => resource.kind === 'link' && resource.linkKind === 'issue' && resource.status === 'closed',
  },
  {
    key: 'remove-missing',
    group: 'file',
    action: 'remove',
    fits: (resource) => resource.kind === 'file' && !resource.onDisk,
  },
  {
    key: 'remove-missing',
    group: 'location',
    action: 'remove',
    fits: (resource) => resource.kind === 'folder' && !resource.onDisk,
  },
]

/** What a task could do without. */
export function cleanupSuggestions(resources: readonly TaskResourceRecord[]): CleanupSuggestion[] {
  // What is already archived or removed is not proposed again.
  const active = resources.filter(({ bindingState }) => bindingState === 'live')
  // `fits` is split off so that it stays out of the suggestion. A rule without matches returns an
  // empty array, which `flatMap` drops.
  return rules.flatMap(({ fits, ...suggestion }) => {
    const ids = active.filter(fits).map(({ id }) => id)
    return ids.length > 0 ? [{ ...suggestion, ids }] : []
  })
}
