import type { TaskStage } from '#common/records/task-stage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { combineStages, type ExplicitStage } from '#common/tasks/completion/effective-stage.ts'
import { findAwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { isSessionWorking, sessionBucket } from './session-buckets.ts'
import { taskAttention } from './task-attention.ts'

/** The buckets in the order in which people need them. */
export const taskBuckets = [
  'needs-attention',
  'unread',
  'running',
  'important',
  'not-started',
  'recent',
  'earlier',
  'on-hold',
  'later',
  'done',
  'archived',
] as const
export type TaskBucket = (typeof taskBuckets)[number]

/** A task with what lists and menus sort it by. */
export interface TaskRow {
  id: string
  task: TaskSummary
  sessions: readonly SessionRecord[]
  stage: TaskStage | 'archived'
  /** False while nothing shows how far the task is. */
  stageSettled: boolean
  bucket: TaskBucket
  /** ISO time. */
  lastActivityAt: string
  /** Sorts as a text. */
  sortStamp: string
  /** The names of its repositories. */
  repoText: string
}

export interface BucketContext {
  /** Tasks with a program in a terminal that waits for the person. */
  blockedTerminalTaskIds: ReadonlySet<string>
}

const recentMs = 24 * 60 * 60 * 1000
const noBlockedTerminals: BucketContext = { blockedTerminalTaskIds: new Set() }

type BucketSource = Pick<TaskRow, 'task' | 'sessions' | 'stage' | 'lastActivityAt'> & { stageSettled?: boolean }

/** The task's places are being made, or its agent is about to start in them. */
export const isPreparing = ({ task, sessions }: Pick<TaskRow, 'task' | 'sessions'>): boolean =>
  task.hasLaunchSession === true && sessions.length === 0 && !findAwaitedSignIn(task)

export const isTaskWorking = (row: Pick<TaskRow, 'task' | 'sessions'>): boolean =>
  row.sessions.some(isSessionWorking) || isPreparing(row)

/** `heldUnread`: the person is reading it, and it must not jump away from under them. */
export function dashboardTaskBucket(
  row: BucketSource,
  now: number,
  heldUnread = false,
  { blockedTerminalTaskIds }: BucketContext = noBlockedTerminals,
): TaskBucket {
  const { task, sessions, stage, stageSettled, lastActivityAt } = row
  if (task.status === 'archived' || stage === 'archived') return 'archived'
  const buckets = sessions.map(sessionBucket)
  if (task.status === 'active') {
    const waits = buckets.includes('blocked') || blockedTerminalTaskIds.has(task.id)
    if (waits || taskAttention(row)) return 'needs-attention'
    if (isTaskWorking(row)) return 'running'
  }
  if (heldUnread || buckets.includes('unread')) return 'unread'
  if (task.status === 'on-hold') return task.hold?.kind ?? 'on-hold'
  if (stage === 'done') return 'done'

  if (task.starred) return 'important'
  const isUntouched = stageSettled === false || stage === 'exploration'
  if (task.notStarted && sessions.length === 0 && isUntouched) return 'not-started'
  return now - Date.parse(lastActivityAt) <= recentMs ? 'recent' : 'earlier'
}

export interface TrayTaskSource {
  tasks: readonly TaskSummary[]
  repos: readonly { id: string; name: string }[]
  sessionsByTaskId: ReadonlyMap<string, readonly SessionRecord[]>
  /** The stage that the evidence showed when somebody last looked. */
  lastObservedStages: ReadonlyMap<string, TaskStage | null>
  explicitStages: ReadonlyMap<string, ExplicitStage>
}

/** The rows of all tasks, for what stands outside of the dashboard. */
export function trayTaskRows(source: TrayTaskSource, now: number, context?: BucketContext): TaskRow[] {
  const { tasks, repos, sessionsByTaskId, lastObservedStages, explicitStages } = source
  const repoNames = new Map(repos.map(({ id, name }) => [id, name]))
  return tasks.map((task) => {
    const sessions = sessionsByTaskId.get(task.id) ?? []
    const { stage: known } = combineStages(lastObservedStages.get(task.id) ?? null, explicitStages.get(task.id))
    const stage: TaskRow['stage'] =
      task.status === 'archived' ? 'archived' : (task.hold?.kind ?? known ?? 'exploration')
    const lastActivityAt = latest([task.updatedAt, ...sessions.map((session) => session.lastActiveAt)])
    const row = { task, sessions, stage, stageSettled: known !== null, lastActivityAt }
    const repoIds = new Set(task.worktreeEntries.map(({ repoId }) => repoId))
    return {
      ...row,
      id: task.id,
      bucket: dashboardTaskBucket(row, now, false, context),
      sortStamp: lastActivityAt,
      repoText: [...repoIds].flatMap((id) => repoNames.get(id) ?? []).join(', '),
    }
  })
}

const latest = (times: readonly string[]) => times.reduce((newest, time) => (time > newest ? time : newest), '')
