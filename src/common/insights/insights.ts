/** What the insights tell of themselves and of the sessions and tasks they know. Times are milliseconds. */

export interface InsightsStatus {
  enabled: boolean
  /** Why the insights cannot be used. */
  openError?: string
  backfill: BackfillProgress
}

/** The reading of the sessions that were there before. */
export interface BackfillProgress {
  done: boolean
  sessionsTotal: number
  sessionsDone: number
}

/** How a task is related to the one it came from. */
export const taskRelationKinds = ['subtask', 'follow-up', 'related'] as const
export type TaskRelationKind = (typeof taskRelationKinds)[number]

export function isTaskRelationKind(value: unknown): value is TaskRelationKind {
  return taskRelationKinds.includes(value as TaskRelationKind)
}

export interface TaskFamilyRecord {
  taskId: string
  parentTaskId: string | null
  createdFromTaskId: string | null
  relation: TaskRelationKind | null
  createdBySessionId: string | null
  childTaskIds: string[]
  sessions: TaskSessionRecord[]
}

export interface TaskSessionRecord {
  sessionId: string
  adapterId: string
  startedAt: number | null
  turns: number
}

/** What came out of a session: its task, and the sub-agents and tasks that it started. */
export interface SessionLinks {
  sessionId: string
  taskId: string | null
  subagentRuns: number
  createdTaskIds: string[]
}

/** A person ran one of the saved instructions on an item. */
export interface ActionFired {
  taskId: string
  itemKind: 'task' | 'issue' | 'pr'
  /** The id of a built-in action, or `custom`. */
  action: string
  surface: string
  agentOrigin: 'explicit-pick' | 'action-pinned' | 'inherited'
  adapterId?: string | null
  modelId?: string | null
  modeId?: string | null
  configOptions?: Record<string, unknown>
  launchConfigOptions?: Record<string, unknown>
}
