/*
 * Draws a task as a palette row and opens it when the row is chosen. Opening is a hook of its own,
 * which counts the use, closes the palette and then navigates. The row and its menu share the
 * function it returns.
 */
import { useRouter } from '@tanstack/react-router'
import type { ReactNode } from 'react'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskUseKey } from '#common/task-query/rank-tasks.ts'
import type { PlainTaskRow } from '../ranking/sections.ts'
import { countUse } from '../use-counts.ts'
import type { PaletteFrame } from './frame.ts'
import { PaletteRow, rowId } from './row.tsx'
import { TaskRowMenu } from './task-row-menu.tsx'

/**
 * Navigation comes last and isn't waited for. A missing sessionId is left out of the target
 * altogether, not passed as undefined.
 */
export function useOpenTask(close: () => void) {
  const router = useRouter()
  return (taskId: string, sessionId?: string) => {
    countUse(taskUseKey(taskId))
    close()
    void showTask(router, { taskId, ...(sessionId !== undefined && { sessionId }) })
  }
}

interface TaskRowProps {
  row: PlainTaskRow
  icon: ReactNode
  indices?: readonly number[]
  /** Opened with the task. */
  sessionId?: string | undefined
  frame: PaletteFrame
}

/**
 * Choosing the row opens the task at the given session, while opening from the menu passes the
 * task alone.
 */
export function TaskRow({ row, icon, indices = [], sessionId, frame: { answers, close } }: TaskRowProps) {
  const t = useTranslation()
  const open = useOpenTask(close)
  const { taskId, title, detail, item } = row
  // The menu gets its rowId from this same value, which is how it recognises its row as the
  // highlighted one.
  const value = `task:${taskId}`
  return (
    <PaletteRow
      value={value}
      icon={icon}
      title={title}
      indices={indices}
      detail={[detail, item.task.status === 'archived' && t('goToAll.archived')].filter(Boolean).join(' · ')}
      controls={
        <TaskRowMenu
          rowId={rowId(value)}
          taskId={taskId}
          answers={answers}
          onOpen={() => open(taskId)}
          onClose={close}
        />
      }
      onChoose={() => open(taskId, sessionId)}
    />
  )
}
