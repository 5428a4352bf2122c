/*
 * Builds the menu for a task as a whole and registers the page commands for renaming and deleting
 * it. Entries do little themselves: they call back to the header, or ask for a dialog by its kind,
 * which the holder of the dialogs then shows. What is offered depends on whether the task is
 * archived, whether the host can share, and whether comments exist that no worktree leads to. An
 * archived task has its restore and delete actions beside the menu, and loses the archive and
 * delete entries within it.
 */
import { Archive, Ellipsis, FolderKanban, MessageSquareText, Pencil, Share2, Trash2 } from 'lucide-react'
import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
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
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { usePageCommand } from '../commands/use-workspace-commands.ts'
import { ArchivedTaskActions } from './archived-task.tsx'
import { GroupMenuItems } from './group-menu-items.tsx'
import type { TaskDialog } from './use-task-dialogs.tsx'

interface TaskMenuProps {
  task: TaskSummary
  onRename: () => void
  onOpenChanges: OpenChanges
  onRestore: () => void
  onOpenDialog: (dialog: TaskDialog) => void
}

/** Comments are read beside the changes of a worktree. Without one, the menu leads to them. */
function useHasStrandedComments(taskId: string): boolean {
  const client = useBackendClient()
  const { data: resources } = useTaskResources(taskId)
  // True when no live worktree is left, which includes an empty list. A link and a worktree whose
  // goneAt is set give true; one worktree with goneAt null gives false. While the resources are
  // still loading this is undefined and counts as false, so the task's comments are not asked for
  // too early.
  const isWithoutWorktree = resources?.every((each) => each.kind !== 'worktree' || each.goneAt !== null)
  // A hook has to run on every render, so the condition chooses the id that is passed and not
  // whether the query is called. Until items arrive the list is empty and the menu entry stays
  // away.
  const { data: items = [] } = useQuery(reviewItemsQuery(client, isWithoutWorktree ? taskId : ''))
  return items.some(({ kind }) => kind === 'comment')
}

/** What can be done with a task as a whole. */
export function TaskMenu({ task, onRename, onOpenChanges, onRestore, onOpenDialog }: TaskMenuProps) {
  const t = useTranslation()
  // Until the groups are read the submenu still works, with just the entries for no group and for
  // a new one.
  const { data: groups = [] } = useTaskGroups()
  const canShare = useCanShareTasks()
  const hasStrandedComments = useHasStrandedComments(task.id)
  const isArchived = task.status === 'archived'
  const trigger = useRef<HTMLButtonElement>(null)
  // The work is in the cleanup, which React runs when isArchived turns false or when the menu
  // unmounts. Nothing is set up for a task that is not archived, so archiving it moves no focus.
  useEffect(() => {
    // Taken while the effect runs, because React may already have cleared the ref by the time the
    // cleanup needs the button.
    const button = trigger.current
    if (!isArchived) return undefined
    // The button that restores the task goes, and with it the focus.
    return () => {
      // The focus moves to the menu button only if it was really lost; somebody who has moved on
      // to another element keeps their place.
      if (isFocusLost()) button?.focus()
    }
  }, [isArchived])
  // The two commands run the same callbacks as the menu entries that carry their shortcuts, so the
  // keys work with the menu closed. Deleting stays registered for an archived task too, where the
  // menu has no such entry.
  usePageCommand('rename-task', onRename)
  usePageCommand('delete-task', () => onOpenDialog({ kind: 'delete' }))
  return (
    <>
      {isArchived && <ArchivedTaskActions onRestore={onRestore} onDelete={() => onOpenDialog({ kind: 'delete' })} />}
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
                onCreate={() => onOpenDialog({ kind: 'group', target: { taskIds: [task.id] } })}
                onEdit={(group) => onOpenDialog({ kind: 'group', target: { group } })}
              />
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          {canShare && (
            <DropdownMenuItem handsOffFocus onSelect={() => onOpenDialog({ kind: 'share' })}>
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
              <DropdownMenuItem handsOffFocus onSelect={() => onOpenDialog({ kind: 'archive' })}>
                <Archive aria-hidden />
                {t('taskDetail.header.archive')}
              </DropdownMenuItem>
              <DropdownMenuItem
                variant="destructive"
                shortcut="delete-task"
                handsOffFocus
                onSelect={() => onOpenDialog({ kind: 'delete' })}
              >
                <Trash2 aria-hidden />
                {t('taskDetail.header.delete')}
              </DropdownMenuItem>
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  )
}
