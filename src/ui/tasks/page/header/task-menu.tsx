import { Archive, Ellipsis, FolderKanban, MessageSquareText, Pencil, Share2, Trash2 } from 'lucide-react'
import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useCanShareTasks } from '#ui/foundation/host/host-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { ShareTaskDialog, TaskCleanupDialog, TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import type { TaskGroupTarget } from '#ui/work/tasks/task-group-dialog.tsx'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { usePageCommand } from '../commands/use-workspace-commands.ts'
import { ArchivedTaskActions } from './archived-task.tsx'
import { GroupMenuItems } from './group-menu-items.tsx'

interface TaskMenuProps {
  task: TaskSummary
  onRename: () => void
  onOpenChanges: OpenChanges
  onRestore: () => void
  /** The task is gone. */
  onDeleted: () => void
}

/** Comments are read beside the changes of a worktree. Without one, the menu leads to them. */
function useHasStrandedComments(taskId: string): boolean {
  const client = useBackendClient()
  const { data: resources } = useTaskResources(taskId)
  const isWithoutWorktree = resources?.every((each) => each.kind !== 'worktree' || each.goneAt !== null)
  const { data: items = [] } = useQuery(reviewItemsQuery(client, isWithoutWorktree ? taskId : ''))
  return items.some(({ kind }) => kind === 'comment')
}

/** What can be done with a task as a whole. */
export function TaskMenu({ task, onRename, onOpenChanges, onRestore, onDeleted }: TaskMenuProps) {
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  const [cleanup, setCleanup] = useState<'archive' | 'delete' | null>(null)
  const [groupTarget, setGroupTarget] = useState<TaskGroupTarget | null>(null)
  const [isSharing, setSharing] = useState(false)
  const canShare = useCanShareTasks()
  const hasStrandedComments = useHasStrandedComments(task.id)
  const isArchived = task.status === 'archived'
  const trigger = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    const button = trigger.current
    if (!isArchived) return undefined
    // The button that restores the task goes, and with it the focus.
    return () => {
      if (isFocusLost()) button?.focus()
    }
  }, [isArchived])
  usePageCommand('rename-task', onRename)
  usePageCommand('delete-task', () => setCleanup('delete'))
  return (
    <>
      {isArchived && <ArchivedTaskActions onRestore={onRestore} onDelete={() => setCleanup('delete')} />}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button ref={trigger} variant="ghost" size="sm" iconOnly aria-label={t('task.actions.menu')}>
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem shortcut="rename-task" handsOffFocus onSelect={onRename}>
            <Pencil aria-hidden />
            {t('taskDetail.header.rename')}
          </DropdownMenuItem>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>
              <FolderKanban aria-hidden />
              {t('taskDetail.header.group')}
            </DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <GroupMenuItems
                task={task}
                groups={groups}
                onCreate={() => setGroupTarget({ taskIds: [task.id] })}
                onEdit={(group) => setGroupTarget({ group })}
              />
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          {canShare && (
            <DropdownMenuItem handsOffFocus onSelect={() => setSharing(true)}>
              <Share2 aria-hidden />
              {t('taskSharing.shareTitle')}
            </DropdownMenuItem>
          )}
          {hasStrandedComments && (
            <DropdownMenuItem
              handsOffFocus
              onSelect={() => onOpenChanges({ worktreeResourceId: '', scope: { kind: 'working' }, selection: [] })}
            >
              <MessageSquareText aria-hidden />
              {t('changesOverlay.modeComments')}
            </DropdownMenuItem>
          )}
          {!isArchived && (
            <>
              <DropdownMenuSeparator />
              <DropdownMenuItem handsOffFocus onSelect={() => setCleanup('archive')}>
                <Archive aria-hidden />
                {t('taskDetail.header.archive')}
              </DropdownMenuItem>
              <DropdownMenuItem
                variant="destructive"
                shortcut="delete-task"
                handsOffFocus
                onSelect={() => setCleanup('delete')}
              >
                <Trash2 aria-hidden />
                {t('taskDetail.header.delete')}
              </DropdownMenuItem>
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {groupTarget && <TaskGroupDialog target={groupTarget} onClose={() => setGroupTarget(null)} />}
      {isSharing && <ShareTaskDialog taskId={task.id} onClose={() => setSharing(false)} />}
      {cleanup && (
        <TaskCleanupDialog
          operation={cleanup}
          tasks={[task]}
          onClose={() => setCleanup(null)}
          onDone={cleanup === 'delete' ? onDeleted : undefined}
        />
      )}
    </>
  )
}
