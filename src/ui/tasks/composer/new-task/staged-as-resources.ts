/*
 * Turns staged folders and links into the records that the dialog for adding resources lists,
 * folders first, filling fields that have no staged counterpart with null or fixed values.
 */
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { StagedResources } from '#ui/work/composer/staged-resources.ts'
import { removalKey } from '../staged/removal.ts'

/** What a task that doesn't exist yet will hold, as dialogs list the resources of one that does. */
export function stagedAsResources({ folders, links }: StagedResources): TaskResourceRecord[] {
  // Fields that tie a record to a task; there is none yet, so the id stays empty.
  const bound = { taskId: '', addedAt: '', bindingState: 'live', bindingStateAt: null } as const
  // The ids are removal keys, so the dialog can hand them back to remove the staged entry.
  return [
    ...folders.map(({ resourceId, path, name }): TaskResourceRecord => ({
      ...bound,
      kind: 'folder',
      id: removalKey('folder', resourceId),
      resourceId,
      path,
      name,
      description: null,
      onDisk: true,
    })),
    ...links.map(({ url, kind = 'url', providerId, identifier, title }): TaskResourceRecord => ({
      ...bound,
      kind: 'link',
      id: removalKey('link', url),
      url,
      linkKind: kind,
      scope: null,
      provider: providerId ?? null,
      identifier: identifier ?? null,
      headBranch: null,
      title: title ?? null,
      label: null,
      status: null,
      draft: null,
      merged: null,
      syncedAt: null,
      scopeUnbound: false,
    })),
  ]
}
