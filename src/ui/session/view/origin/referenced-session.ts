import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { useTaskSessionById } from '#ui/session/data/roster.ts'
import { useSessionRecord } from '#ui/session/transcript/requests/session-record.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { shortSessionId } from '../status/session-facts.ts'

/** How a session's task relates to the task of the session that started it. */
export type TaskRelation = 'follow-up-of' | 'subtask-of'

const roleKeys: Readonly<Record<string, PlainMessageKey>> = {
  delegate: 'chat.emptyState.startedByDelegate',
  reviewer: 'chat.emptyState.startedByReviewer',
  handoff: 'chat.emptyState.startedByHandoff',
}

/** The text before the name of the session that started another one. */
export function sessionOriginKey(startedAs: string | undefined, relation?: TaskRelation | null): PlainMessageKey {
  if (startedAs && Object.hasOwn(roleKeys, startedAs)) return roleKeys[startedAs]!
  if (relation === 'follow-up-of') return 'chat.emptyState.startedByFollowUp'
  return relation === 'subtask-of' ? 'chat.emptyState.startedBySubtask' : 'chat.emptyState.startedBy'
}

export interface ReferencedSession {
  /** Missing for a session that the page doesn't know. */
  record: SessionRecord | undefined
  text: string
  /** The session's own name, when `text` is the name of its task. */
  session?: string
}

/**
 * The name of another session, as shown in a session of the task `ownTaskId`. A session of a different task is called
 * by that task's name.
 */
export function useReferencedSession(sessionId: string | undefined, ownTaskId: string | undefined): ReferencedSession {
  const listed = useSessionRecord(sessionId ?? '')
  // The sessions of an archived task are read with it alone.
  const ofOwnTask = useTaskSessionById(ownTaskId, sessionId ?? '')
  const record = listed ?? ofOwnTask
  const otherTaskId = record?.taskId === ownTaskId ? undefined : record?.taskId
  const taskName = useTask(otherTaskId).data?.name
  const label = record?.label || shortSessionId(sessionId ?? '')
  return taskName ? { record, text: taskName, session: label } : { record, text: label }
}

/** How a session's task relates to the task of the session that started it. */
export function useTaskRelation(taskId: string | undefined, starterTaskId: string | undefined): TaskRelation | null {
  const isOther = starterTaskId !== undefined && starterTaskId !== taskId
  const { data: task } = useTask(isOther ? taskId : undefined)
  const relation = task?.relations?.find((each) => each.taskId === starterTaskId)?.relation
  return relation === 'follow-up-of' || relation === 'subtask-of' ? relation : null
}
