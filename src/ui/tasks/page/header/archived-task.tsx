/*
 * Supplies the header pieces of an archived task: a text saying since when it is archived and that
 * it is read-only, and buttons to restore or delete it. The buttons share a compact button with a
 * tooltip, which is exported for other header actions too. Nothing is changed here; clicks go
 * straight to the callbacks of the caller.
 */
import { ArchiveRestore, Trash2 } from 'lucide-react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { HideFromStage } from '#ui/components/fit/fit-stage.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './header.module.css'

const isArchived = ({ status }: Pick<TaskSummary, 'status'>) => status === 'archived'

/**
 * Renders nothing for a task that is not archived, so a header can include it without asking for
 * the status first.
 */
export function ArchivedSinceText({ task }: { task: TaskSummary }) {
  const t = useTranslation()
  // The hook stands before the early return because React needs the same hooks in each render. Its
  // argument is false for a task that is not archived.
  const now = useNow(isArchived(task))
  if (!isArchived(task)) return null
  // Without an archive time `when` is falsy, and only the read-only note remains.
  const when = task.archivedAt && messageAgeText(t, task.archivedAt, now)
  return (
    <span className={styles.archived}>
      {when && (
        <HideFromStage at={2}>
          <span>{t('taskDetail.archivedTask.since', { when })}</span>
        </HideFromStage>
      )}
      <HideFromStage at={1}>
        <span>{t('taskDetail.archivedTask.readOnly')}</span>
      </HideFromStage>
    </span>
  )
}

interface ArchivedTaskActionsProps {
  onRestore: () => void
  onDelete: () => void
}

/**
 * Deleting is not confirmed here: the click calls onDelete at once, so any question to the person
 * belongs to the caller.
 */
export function ArchivedTaskActions({ onRestore, onDelete }: ArchivedTaskActionsProps) {
  const t = useTranslation()
  return (
    <>
      <HeaderActionButton
        icon={ArchiveRestore}
        label={t('taskDetail.archivedTask.restore')}
        tooltip={t('taskDetail.archivedTask.restoreTip')}
        onClick={onRestore}
      />
      <HeaderActionButton
        icon={Trash2}
        label={t('taskDetail.archivedTask.delete')}
        tooltip={t('taskDetail.archivedTask.deleteTip')}
        onClick={onDelete}
      />
    </>
  )
}

/**
 * The label serves both as visible text and as aria-label, so the button keeps its name when the
 * text is hidden.
 */
interface HeaderActionButtonProps {
  icon: IconComponent
  label: string
  tooltip: string
  onClick: () => void
}

/** In a narrow header only the icon is left, and the name for assistive technology. */
export function HeaderActionButton({ icon: Icon, label, tooltip, onClick }: HeaderActionButtonProps) {
  // With asChild the button itself becomes the tooltip's trigger, instead of being nested in a
  // second button.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="quiet" size="sm" aria-label={label} onClick={onClick}>
          <Icon aria-hidden />
          <HideFromStage at={2}>{label}</HideFromStage>
        </Button>
      </TooltipTrigger>
      <TooltipContent align="end">{tooltip}</TooltipContent>
    </Tooltip>
  )
}
