/*
 * Turns one menu request into the dialog or form that answers it, chosen by the request's kind. It
 * keeps no state of its own: a window stays for as long as the parent renders the request, so
 * every branch passes `onClose` on.
 */
import type { TaskGroup } from '#common/tasks/organising.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDeleteTaskGroup } from '#ui/work/tasks/task-groups.ts'
import { ShareTaskDialog, TaskCleanupDialog, TaskGroupDialog, TaskGroupForm } from '#ui/tasks/dialogs/dialogs.tsx'
import { AnchoredFormPopover } from '../anchored-form-popover.tsx'
import type { MenuRequest } from '#ui/work/menus/menu-requests.ts'
import { RenameTaskDialog } from './rename-task-dialog.tsx'

interface MenuRequestViewProps {
  request: MenuRequest
  onClose: () => void
}

export function MenuRequestView({ request, onClose }: MenuRequestViewProps) {
  // The default takes the kinds that carry `tasks`, and their kind doubles as the operation. A new
  // kind without tasks needs a case of its own.
  switch (request.kind) {
    case 'group':
      return <GroupForm {...request} onClose={onClose} />
    case 'delete-group':
      return <DeleteGroup group={request.group} onClose={onClose} />
    case 'share':
      return <ShareTaskDialog taskId={request.taskId} onClose={onClose} />
    case 'rename':
      return <RenameTaskDialog task={request.task} onClose={onClose} />
    default:
      return <TaskCleanupDialog operation={request.kind} tasks={[...request.tasks]} onClose={onClose} />
  }
}

/**
 * Narrowed to the one member of the union, so that the request can be spread into props with its
 * `target` and `anchor`.
 */
type GroupFormProps = Extract<MenuRequest, { kind: 'group' }> & Pick<MenuRequestViewProps, 'onClose'>

/**
 * `anchor` is a function and not an element, because the popover looks the heading up again
 * whenever it measures its place.
 */
function GroupForm({ target, anchor, onClose }: GroupFormProps) {
  const t = useTranslation()
  const isCompact = useCompactLayout()
  // Its row may not be on screen, as where the palette has asked.
  if (isCompact || !anchor()) return <TaskGroupDialog target={target} onClose={onClose} />
  // A target with a `group` edits that one; any other target is for creating a group.
  return (
    <AnchoredFormPopover
      label={t('group' in target ? 'taskGroup.dialog.editTitle' : 'taskGroup.dialog.createTitle')}
      anchor={anchor}
      onClose={onClose}
    >
      <TaskGroupForm target={target} onClose={onClose} />
    </AnchoredFormPopover>
  )
}

function DeleteGroup({ group, onClose }: { group: TaskGroup; onClose: () => void }) {
  const t = useTranslation()
  const { mutate: remove } = useDeleteTaskGroup()
  return (
    <ConfirmDialog
      open
      destructive
      title={t('taskGroup.menu.deleteTitle', { name: group.name })}
      description={t('taskGroup.menu.deleteDescription')}
      confirmLabel={t('taskGroup.menu.delete')}
      onConfirm={() => {
        // The dialog closes without waiting for the answer, unlike renaming, which stays open
        // until the update has succeeded.
        remove({ groupId: group.id })
        onClose()
      }}
      onClose={onClose}
    />
  )
}
