/*
 * Shows one resource of a task in its detail view, or a hint when none is pointed at or it is
 * being removed. The view gets a list of just that resource, and its open changes are ignored.
 */
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddDialogEmptyState } from '#ui/providers/add-dialog/pick-rows.tsx'
import { ResourceDetail } from '#ui/tasks/resources/resource-detail.tsx'

interface ResourcePreviewProps {
  taskId: string
  resource: TaskResourceRecord | undefined
}

const nowhere = () => {}

/** The resource at which the list's keys are, as the task page shows it. */
export function ResourcePreview({ taskId, resource }: ResourcePreviewProps) {
  const t = useTranslation()
  if (!resource || resource.bindingState === 'removing') {
    return <AddDialogEmptyState>{t('taskDetail.addDialog.provider.previewEmpty')}</AddDialogEmptyState>
  }
  // The key remounts the view for another resource, so no state of the previous one stays.
  return (
    <ResourceDetail
      key={resource.id}
      taskId={taskId}
      selection={{ kind: 'resource', resourceId: resource.id }}
      resources={[resource]}
      onOpenChanges={nowhere}
    />
  )
}
