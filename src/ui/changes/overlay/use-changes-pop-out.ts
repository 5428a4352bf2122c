import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { useOpenTaskWindow } from '#ui/shell/frame/chrome/use-open-task-window.ts'

/** Shows changes of the task in a window of their own; nothing where that can't be done. */
export function useChangesPopOut(taskId: string): ((origin: DiffViewState, sessionId?: string) => void) | undefined {
  const openWindow = useOpenTaskWindow()
  return openWindow && ((origin, sessionId) => openWindow({ taskId, origin, ...(sessionId && { sessionId }) }))
}
