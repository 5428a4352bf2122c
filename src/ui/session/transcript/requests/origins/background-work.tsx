/*
 * Builds the chips for work that still runs, from two sources: rows of running tool calls, and
 * background tasks of a session. Both hooks return the same `WorkChip` shape with the same
 * content, so a list can show them alike. A tool call and a task are matched by the task's id,
 * which also tells the stop button what to stop.
 */
import { Activity, Square } from 'lucide-react'
import type { ReactNode } from 'react'
import type { BackgroundTask } from '#common/session/record.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { useStopBackgroundTask } from '#ui/session/view/actions/turns.ts'
import { ToolTitle } from '../tools/tool-title.tsx'
import styles from './background-work.module.css'

/** A chip for something that an agent has left running. */
export interface WorkChip {
  /**
   * The tool call's id or the task's id, depending on the hook that made the chip.
   */
  id: string
  /** The index of the row to which the chip leads; missing for work without a row. */
  index?: number
  /** The chip's text. */
  label: string
  content: ReactNode
  /** A further control, such as the button that stops the work. */
  action?: ReactNode
}

/** A row with its index in the list. */
export interface RowReference {
  entry: ToolCallEntry
  index: number
}

export function useRunningToolCallChips(rows: readonly RowReference[]): WorkChip[] {
  const t = useTranslation()
  // The chip shows the call's title, while `label` says that it jumps to the row. Only a call with
  // a background task gets a stop button, since stopping needs the task's id.
  return rows.map(({ entry: { id, title, sessionId, backgroundTaskId }, index }) => ({
    id,
    index,
    label: t('chat.backgroundWork.jumpToRunning'),
    content: <WorkChipContent title={title} />,
    ...(backgroundTaskId && { action: <StopBackgroundWorkButton sessionId={sessionId} taskId={backgroundTaskId} /> }),
  }))
}

export function useBackgroundTaskChips(
  sessionId: string,
  tasks: readonly BackgroundTask[],
  rows: readonly RowReference[],
): WorkChip[] {
  const t = useTranslation()
  return tasks.map(({ taskId, description }) => {
    // `||` makes an empty description fall back to the general name as well.
    const label = description || t('chat.backgroundWork.untitledTask')
    // A task may have no row among those given. Its chip then has no `index` and leads nowhere,
    // but can still be stopped.
    const row = rows.find(({ entry }) => entry.backgroundTaskId === taskId)
    return {
      id: taskId,
      ...(row && { index: row.index }),
      label,
      content: <WorkChipContent title={label} />,
      action: <StopBackgroundWorkButton sessionId={sessionId} taskId={taskId} />,
    }
  })
}

function WorkChipContent({ title }: { title: string }) {
  const t = useTranslation()
  return (
    <span className={styles.content}>
      <Activity aria-hidden className={iconClass('sm', styles.tone)} />
      <span className={styles.tone}>{t('chat.backgroundWork.chipLabel')}</span>
      <span className={styles.title}>
        <ToolTitle title={title} />
      </span>
      <StatusDot size="sm" pulse aria-hidden className={styles.tone} />
    </span>
  )
}

export function StopBackgroundWorkButton({ sessionId, taskId }: { sessionId: string; taskId: string }) {
  const t = useTranslation()
  // The button is disabled while the request is under way, so a second click doesn't send another.
  const { mutate, isPending } = useStopBackgroundTask()
  return (
    <IconButton
      size="xs"
      label={t('chat.backgroundWork.stop')}
      disabled={isPending}
      className={styles.stop}
      onClick={(event) => {
        // Keeps the click from reaching handlers around the button, which would otherwise act on
        // it as well as stop the work.
        event.stopPropagation()
        mutate({ sessionId, taskId })
      }}
    >
      <Square aria-hidden />
    </IconButton>
  )
}
