/*
 * Decides whether a session is the one its task's launch has started, and if so gives the task and
 * the remembered facts. A session whose id is already recorded counts at once. Any other has to
 * look freshly launched and be borne out by its task and the number of sessions there; its id is
 * then recorded for later renders.
 */
import { useEffect } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  rememberPendingLaunchInfo,
  usePendingLaunchInfo,
  type PendingLaunchInfo,
} from '#ui/work/launch/launch-facts.ts'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'

type LaunchedSession = Pick<
  SessionRecord,
  'id' | 'taskId' | 'state' | 'strategy' | 'conversationId' | 'sourceSessionId' | 'startedBySessionId' | 'lastSentAt'
>

/** Whether a session has just been started, and by nobody but the launch. */
const looksLaunched = (session: LaunchedSession): boolean =>
  (session.state === 'spawning' || session.state === 'running') &&
  (session.strategy === 'terminal' || session.conversationId === undefined) &&
  !session.sourceSessionId &&
  !session.startedBySessionId &&
  session.lastSentAt === undefined

export interface LaunchSessionFacts {
  task: TaskSummary | undefined
  facts: PendingLaunchInfo
}

/** How the task of a session was launched; nothing for a session that its task's launch has not started. */
export function useLaunchSessionFacts(session: LaunchedSession): LaunchSessionFacts | undefined {
  const { id, taskId = '' } = session
  const facts = usePendingLaunchInfo(taskId)
  const isRecorded = facts?.launchSessionId === id
  const isCandidate = taskId !== '' && facts?.launchSessionId === undefined && looksLaunched(session)
  // Hooks have to run on every render, so a session that is out of the question passes undefined
  // to the next two instead of skipping them.
  const wanted = isRecorded || isCandidate ? taskId : undefined
  const { data: task } = useTask(wanted)
  const { data: sessions } = useTaskSessions(wanted)
  // Archived sessions are left out, so one archived and one live session give 1. A list that
  // hasn't loaded gives 0 and doesn't stand in the way. A second live session gives 2 and rules
  // the candidate out.
  const count = sessions?.filter(({ archived }) => !archived).length ?? 0
  const isAdopted = isCandidate && task?.hasLaunchSession === true && count <= 1
  useEffect(() => {
    // Recording the id makes `isRecorded` take over from `isCandidate`, so the answer holds when
    // the session changes state or others join the task. It is a write to shared state, hence the
    // effect and not the render.
    if (isAdopted) rememberPendingLaunchInfo(taskId, { launchSessionId: id })
  }, [isAdopted, taskId, id])
  return isAdopted || isRecorded ? { task: task ?? undefined, facts: facts ?? {} } : undefined
}
