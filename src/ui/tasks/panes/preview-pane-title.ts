/*
 * Finds the resource behind a pane's target and words the pane's title from it. Targets that stand
 * for no single resource get a general title.
 */
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import type { PreviewTarget } from './preview-panes.ts'

/** The resource that a pane shows by itself. */
export function findShownResource(
  target: PreviewTarget,
  resources: readonly TaskResourceRecord[],
): TaskResourceRecord | undefined {
  switch (target.kind) {
    case 'resource':
      return resources.find(({ id }) => id === target.resourceId)
    case 'link':
      return resources.find(({ id }) => id === target.linkKey)
    case 'changes':
      // The target carries a `worktreeId`, not a record's `id`, so the kind is checked first.
      return resources.find((each) => each.kind === 'worktree' && each.worktreeId === target.worktreeId)
    // 'resources', 'links' and 'browser' end here, even when a `linkKey` is set.
    default:
      return undefined
  }
}

/** What people who use a screen reader hear when a pane comes or goes. */
export function previewPaneTitle(
  target: PreviewTarget,
  t: Translator,
  resources: readonly TaskResourceRecord[],
): string {
  if (target.kind === 'browser') return t('browser.pane.title')
  if (target.kind === 'links') return t('taskPreview.links')
  const resource = findShownResource(target, resources)
  // A resource that is no longer in the list falls back to the general title.
  return resource ? resourceLabel(t, resource) : t('taskPreview.resources')
}
