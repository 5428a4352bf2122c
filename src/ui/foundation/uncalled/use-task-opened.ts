import { useLayoutEffect, useState } from 'react'

/** For each task that counts as opened in this window, how many views say so. */
const openedTasks = new Map<string, number>()

/** A task counts as opened from when it is first active until the last view that saw it so is gone. */
export function useTaskOpened(taskId: string, active: boolean): boolean {
  const [state, setState] = useState(() => ({ taskId, opened: openedTasks.has(taskId) }))
  const opened = active || (state.taskId === taskId ? state.opened : openedTasks.has(taskId))
  if (state.taskId !== taskId || state.opened !== opened) setState({ taskId, opened })

  useLayoutEffect(() => {
    if (!opened) return undefined
    openedTasks.set(taskId, (openedTasks.get(taskId) ?? 0) + 1)
    return () => {
      const others = openedTasks.get(taskId)! - 1
      if (others > 0) openedTasks.set(taskId, others)
      else openedTasks.delete(taskId)
    }
  }, [taskId, opened])
  return opened
}
