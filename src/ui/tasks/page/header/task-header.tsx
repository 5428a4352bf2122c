/*
 * Lays out the header row of a task's page: star, editable name, group, stage and menu. Renaming,
 * starring and restoring are written from here through mutations, while dialogs and the view of
 * changes are passed up to the caller. The row is measured so that the group name can give way
 * when space runs out, and a phone gets neither the star nor the stage picker.
 */
import { Star } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { FitStageScope, HideFromStage, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { InlineEditableText, type InlineEditableTextHandle } from '#ui/components/inputs/inline-editable-text.tsx'
import { PageHeader, PageTitle } from '#ui/components/inputs/page-header.tsx'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { useSetTaskStarred, useUnarchiveTask, useUpdateTask } from '#ui/work/tasks/tasks.ts'
import { TaskNameGeneratingMark } from '#ui/tasks/resources/actions/task-name-generating-mark.tsx'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { ArchivedSinceText } from './archived-task.tsx'
import { StagePicker } from './stage-picker.tsx'
import { TaskMenu } from './task-menu.tsx'
import type { TaskDialog } from './use-task-dialogs.tsx'
import styles from './header.module.css'

interface TaskHeaderProps {
  task: TaskSummary
  /** Before the name. */
  lead?: ReactNode
  /** Leads to another task. */
  switcher?: ReactNode
  /** Only what the name leaves room for. */
  isPhone?: boolean
  onOpenChanges: OpenChanges
  onOpenDialog: (dialog: TaskDialog) => void
}

/** Names a task, and offers what can be done with it as a whole. */
export function TaskHeader({ task, lead, switcher, isPhone = false, onOpenChanges, onOpenDialog }: TaskHeaderProps) {
  const t = useTranslation()
  // A task without a starred flag counts as not starred, so the first press of the star sends
  // true.
  const { id: taskId, name, starred = false, status, groupId } = task
  const row = useRef<HTMLElement>(null)
  // The stage is worked out from the row behind the ref and handed down by FitStageScope.
  // HideFromStage reads it there and drops the group name from stage 2 on, so that element has to
  // stay inside the scope.
  const stage = useFitStage(row, 2)
  // Lets the menu start an edit in the name field: its rename entry calls edit() through this
  // handle, and the field then commits through the same mutation as an edit begun in place.
  const nameField = useRef<InlineEditableTextHandle>(null)
  const rename = useUpdateTask()
  const star = useSetTaskStarred()
  const restore = useUnarchiveTask()
  const { data: groups = [] } = useTaskGroups()
  // Undefined while the groups are loading, when the task has no group, or when its id matches
  // none of them. The header then leaves the group out and shows no placeholder.
  const groupName = groups.find((group) => group.id === groupId)?.name
  return (
    <PageHeader ref={row} divider="subtle" edgeAbove aria-label={name} className={styles.header}>
      <FitStageScope stage={stage}>
        {lead}
        {!isPhone && (
          <IconToggleButton
            label={t(starred ? 'taskDetail.header.unstar' : 'taskDetail.header.star')}
            pressed={starred}
            onClick={() => star.mutate({ taskId, starred: !starred })}
          >
            <Star aria-hidden className={starred ? styles.starred : undefined} />
          </IconToggleButton>
        )}
        <PageTitle className={styles.title}>
          <InlineEditableText
            ref={nameField}
            value={name}
            label={t('taskDetail.header.name')}
            onCommit={(next) => rename.mutateAsync({ taskId, name: next })}
          />
        </PageTitle>
        <TaskNameGeneratingMark taskId={taskId} />
        {groupName && (
          <HideFromStage at={2}>
            <span className={styles.group}>{groupName}</span>
          </HideFromStage>
        )}
        <ArchivedSinceText task={task} />
        <span className={styles.spacer} />
        {switcher}
        {status !== 'archived' && !isPhone && <StagePicker task={task} />}
        <TaskMenu
          task={task}
          onOpenChanges={onOpenChanges}
          onRename={() => nameField.current?.edit()}
          onRestore={() => restore.mutate({ taskId })}
          onOpenDialog={onOpenDialog}
        />
      </FitStageScope>
    </PageHeader>
  )
}
