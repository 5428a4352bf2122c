import type { StartedFrom } from '#common/tasks/launch.ts'

export interface DraftStartPaneProps {
  taskId: string
  /** Empty for the task's own draft. */
  draftId: string
  /** The pane is the one that the person works in: its prompt takes the focus when that begins. */
  active: boolean
  /** Where the session is to work while the draft names no place. */
  initialWorkdirKey?: string | undefined
  startedFrom?: StartedFrom
  /**
   * The draft has become a session. `attempt` is the draft's start; the draft goes on belonging to it until the page has put
   * the session into the draft's place: see `draftStarts`.
   */
  onLanded: (sessionId: string, attempt: AbortSignal) => void
}

/** The composer with which a task gets another session. */
export function DraftStartPane(_props: DraftStartPaneProps) {
  return null
}
