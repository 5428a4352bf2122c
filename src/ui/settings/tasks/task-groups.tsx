/*
 * Lists the task groups with the number of tasks in each, and lets the person add, edit and delete
 * them. The groups are read first, and their ids then ask for the counts, so rows appear only when
 * both are there. One dialog at the level of the list serves for adding and editing, while each
 * row asks its own question before deleting.
 */
import { Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDeleteTaskGroup, useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { useTaskCounts } from '#ui/work/tasks/tasks.ts'
import { TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import { EmptyRow } from '#ui/components/settings/open-rows.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import styles from './tasks.module.css'

/** The groups into which the person puts tasks, and how many are in each. */
export function TaskGroups() {
  const t = useTranslation()
  const section = useSettingsSections()
  const groups = useTaskGroups()
  // A hook has to run on every render, so until the groups are read it is called with no ids.
  const counts = useTaskCounts((groups.data ?? []).map(({ id }) => id))
  // Null keeps the dialog closed, 'new' opens it for a group that doesn't exist yet, and a group
  // opens it for that one.
  const [edited, setEdited] = useState<TaskGroup | 'new' | null>(null)
  // Without groups there is nothing to count, so an empty list is complete even if no counts come.
  // This is asked before the errors below, so data that is there stays on show when a read has
  // failed.
  const isRead = groups.data && (counts.data || groups.data.length === 0)
  // A group that the counts don't mention shows 0. The dialog is mounted only while something is
  // edited, so each opening starts with fresh state.
  return (
    <SettingsSection
      {...section('task-groups')}
      aside={
        <Button size="sm" onClick={() => setEdited('new')}>
          <Plus aria-hidden />
          {t('settings.tasks.groupsNew')}
        </Button>
      }
    >
      {isRead ? (
        groups.data.length === 0 && <EmptyRow>{t('settings.tasks.groupsNone')}</EmptyRow>
      ) : groups.isError || counts.isError ? (
        <p role="alert">{t('settings.tasks.groupsLoadFailed')}</p>
      ) : (
        <LoadingStatus label={t('common.loading')} />
      )}
      {isRead &&
        groups.data.map((group) => (
          <GroupRow
            key={group.id}
            group={group}
            count={counts.data?.[group.id]?.count ?? 0}
            onEdit={() => setEdited(group)}
          />
        ))}
      {edited && (
        <TaskGroupDialog
          target={edited === 'new' ? { taskIds: [] } : { group: edited }}
          onClose={() => setEdited(null)}
        />
      )}
    </SettingsSection>
  )
}

interface GroupRowProps {
  group: TaskGroup
  count: number
  /**
   * The dialog belongs to the list, so the row only passes the click on.
   */
  onEdit: () => void
}

function GroupRow({ group: { color, id, name }, count, onEdit }: GroupRowProps) {
  const t = useTranslation()
  // Says that the question is open, not that the deletion is running; isPending tells that.
  const [isDeleting, setDeleting] = useState(false)
  const { isPending, mutate } = useDeleteTaskGroup()
  // The question closes by itself only when the deletion has succeeded, so after a failure it is
  // still there for another try. The colour is the end of a CSS variable's name: 'blue' would give
  // var(--group-blue). Without a colour, the dot keeps what the stylesheet gives it.
  return (
    <div role="group" aria-label={name} className={styles.group}>
      <span
        aria-hidden
        className={styles.dot}
        style={color ? { background: `oklch(var(--group-${color}))` } : undefined}
      />
      <span>{name}</span>
      <small>{t('settings.tasks.groupsCount', { count })}</small>
      <IconButton label={t('settings.tasks.groupsEdit', { name })} onClick={onEdit}>
        <Pencil aria-hidden />
      </IconButton>
      <IconButton label={t('settings.tasks.groupsDelete', { name })} onClick={() => setDeleting(true)}>
        <Trash2 aria-hidden />
      </IconButton>
      <ConfirmDialog
        open={isDeleting}
        destructive
        pending={isPending}
        title={t('settings.tasks.groupsDeleteTitle', { name })}
        description={t('settings.tasks.groupsDeleteBody')}
        confirmLabel={t('settings.tasks.groupsDeleteConfirm')}
        onConfirm={() => mutate({ groupId: id }, { onSuccess: () => setDeleting(false) })}
        onClose={() => setDeleting(false)}
      />
    </div>
  )
}
