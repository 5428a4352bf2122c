import { Archive, Ellipsis, FolderKanban, Share2, Star, Tag, Trash2 } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { FitStageScope, HideFromStage, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { InlineEditableText, type InlineEditableTextHandle } from '#ui/components/inputs/inline-editable-text.tsx'
import { PageHeader, PageTitle } from '#ui/components/inputs/page-header.tsx'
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
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'
import { useTaskGroups } from '#ui/tasks/data/task-groups.ts'
import { useSetTaskStarred, useUnarchiveTask, useUpdateTask } from '#ui/tasks/data/tasks.ts'
import { ShareTaskDialog, TaskCleanupDialog, TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import type { TaskGroupTarget } from '#ui/tasks/dialogs/groups/task-group-dialog.tsx'
import { usePageCommand } from '../commands/use-workspace-commands.ts'
import { ArchivedSinceText, ArchivedTaskActions } from './archived-task.tsx'
import { GroupMenuItems } from './group-menu-items.tsx'
import { StagePicker } from './stage-picker.tsx'
import styles from './header.module.css'

interface TaskHeaderProps {
  task: TaskSummary
  /** Before the name. */
  lead?: ReactNode
  /** The task is gone. */
  onDeleted: () => void
}

/** Names a task, and offers what can be done with it as a whole. */
export function TaskHeader({ task, lead, onDeleted }: TaskHeaderProps) {
  const t = useTranslation()
  const { id: taskId, name, starred = false, status, groupId } = task
  const row = useRef<HTMLElement>(null)
  const stage = useFitStage(row, 2)
  const nameField = useRef<InlineEditableTextHandle>(null)
  const [cleanup, setCleanup] = useState<'archive' | 'delete' | null>(null)
  const [groupTarget, setGroupTarget] = useState<TaskGroupTarget | null>(null)
  const [isSharing, setSharing] = useState(false)
  const canShare = useAuthState().data?.serviceConfigured === true
  const rename = useUpdateTask()
  const star = useSetTaskStarred()
  const restore = useUnarchiveTask()
  const { data: groups = [] } = useTaskGroups()
  const isArchived = status === 'archived'
  const groupName = groups.find((group) => group.id === groupId)?.name

  usePageCommand('rename-task', () => nameField.current?.edit())
  usePageCommand('delete-task', () => setCleanup('delete'))

  return (
    <PageHeader ref={row} divider="subtle" edgeAbove aria-label={name} className={styles.header}>
      <FitStageScope stage={stage}>
        {lead}
        <IconToggleButton
          label={t(starred ? 'taskDetail.header.unstar' : 'taskDetail.header.star')}
          pressed={starred}
          onClick={() => star.mutate({ taskId, starred: !starred })}
        >
          <Star aria-hidden className={starred ? styles.starred : undefined} />
        </IconToggleButton>
        <PageTitle className={styles.title}>
          <InlineEditableText
            ref={nameField}
            value={name}
            label={t('taskDetail.header.name')}
            onCommit={(next) => rename.mutate({ taskId, name: next })}
          />
        </PageTitle>
        {groupName && (
          <HideFromStage at={2}>
            <span className={styles.group}>{groupName}</span>
          </HideFromStage>
        )}
        <ArchivedSinceText task={task} />
        <span className={styles.spacer} />
        {isArchived ? (
          <ArchivedTaskActions onRestore={() => restore.mutate({ taskId })} onDelete={() => setCleanup('delete')} />
        ) : (
          <StagePicker task={task} />
        )}
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="ghost" size="sm" iconOnly aria-label={t('task.actions.menu')}>
              <Ellipsis aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem shortcut="rename-task" handsOffFocus onSelect={() => nameField.current?.edit()}>
              <Tag aria-hidden />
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
                  onCreate={() => setGroupTarget({ taskIds: [taskId] })}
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
            <DropdownMenuSeparator />
            {!isArchived && (
              <DropdownMenuItem handsOffFocus onSelect={() => setCleanup('archive')}>
                <Archive aria-hidden />
                {t('taskDetail.header.archive')}
              </DropdownMenuItem>
            )}
            <DropdownMenuItem
              variant="destructive"
              shortcut="delete-task"
              handsOffFocus
              onSelect={() => setCleanup('delete')}
            >
              <Trash2 aria-hidden />
              {t('taskDetail.header.delete')}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </FitStageScope>
      {groupTarget && <TaskGroupDialog target={groupTarget} onClose={() => setGroupTarget(null)} />}
      {isSharing && <ShareTaskDialog taskId={taskId} onClose={() => setSharing(false)} />}
      {cleanup && (
        <TaskCleanupDialog
          operation={cleanup}
          tasks={[task]}
          onClose={() => setCleanup(null)}
          onDone={cleanup === 'delete' ? onDeleted : undefined}
        />
      )}
    </PageHeader>
  )
}
