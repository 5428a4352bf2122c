import { dashboardTaskBucket, type BucketContext, type TaskBucket } from '#common/attention/task-rows.ts'
import { isSessionWorking, sessionBucket } from '#common/attention/session-buckets.ts'
import { taskAttention } from '#common/attention/task-attention.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { stageMovedRow, type DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { hasUnreadReply } from '#ui/session/view/status/session-facts.ts'

/** What decides where a card can be dropped. */
export interface CardFacts {
  item: DashboardTaskRow
  isArchived: boolean
  unread: boolean
  needsUser: boolean
  /** Something else calls for the person, as a failed check. */
  signalled: boolean
  /** An agent is at work. */
  live: boolean
  hasSessions: boolean
  /** Where the card would sit as an active task. */
  activeBucket: TaskBucket
  /** The bucket in which the task would be if nobody had starred it and it had been started. */
  recencyBucket: TaskBucket
  /** Where a done task would sit if it went on. */
  developmentBucket: TaskBucket | null
  /** Where an unread task would sit once it is read. */
  readBucket: TaskBucket | null
}

const asRead = ({ unseen: _unseen, state, ...session }: SessionRecord): SessionRecord => ({
  ...session,
  state: state === 'unread' ? 'idle' : state,
})

function withoutMarks({ task, ...row }: DashboardTaskRow): DashboardTaskRow {
  const { notStarted: _notStarted, starred: _starred, ...plain } = task
  return { ...row, task: plain }
}

export function cardFacts(row: DashboardTaskRow, now: number, context: BucketContext): CardFacts {
  const { id, sessions, stage, stageUnderlying, task } = row
  const bucketOf = (moved: DashboardTaskRow) => dashboardTaskBucket(moved, now, false, context)
  const active = stageMovedRow(row, task.status === 'active' ? stage : stageUnderlying, now)
  const activeBucket = bucketOf(active)
  const isMarked = activeBucket === 'important' || activeBucket === 'not-started'
  const unread = sessions.some(hasUnreadReply)
  return {
    item: row,
    isArchived: task.status === 'archived' || stage === 'archived',
    unread,
    needsUser: context.blockedTerminalTaskIds.has(id) || sessions.some((each) => sessionBucket(each) === 'blocked'),
    signalled: taskAttention(row) !== null,
    live: sessions.some(isSessionWorking),
    hasSessions: sessions.length > 0,
    activeBucket,
    recencyBucket: isMarked ? bucketOf(withoutMarks(active)) : activeBucket,
    developmentBucket: activeBucket === 'done' ? bucketOf(stageMovedRow(row, 'development', now)) : null,
    readBucket:
      unread && task.status === 'active' ? bucketOf({ ...active, sessions: active.sessions.map(asRead) }) : null,
  }
}
