/*
 * Judges from a task and its sessions whether the task itself needs the person, and turns that
 * verdict into a needs-you reason. `taskAttention` names the first cause that holds, and
 * `reasonOfAttention` maps it to 'failed' or 'answer'. Both find a wake through `findWake`, so
 * they go by the same notice.
 */
import { agentStateWord, hasBrokenOff } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { findAwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import type { TaskNotice, TaskSummary } from '#common/tasks/task-summary.ts'
import { wokeNoticeKind, type WakeReason } from '#common/tasks/wake.ts'
import type { NeedsYouReason } from './needs-you.ts'
import { isSessionWorking } from './session-buckets.ts'

/** Why a task needs the person, beside what its agents ask. */
export type TaskAttention =
  | 'usage-limit'
  | 'turn-failed'
  | 'agent-stopped'
  | 'sign-in'
  | 'ci-failing'
  | 'changes-requested'
  | 'woke'

/** The errors with which an agent has ended on its own. Any other belongs to its turn. */
const stopCodes: ReadonlySet<string> = new Set(['process_gone', 'session_link_lost'])

const hasFailed = (session: SessionRecord) =>
  (session.state === 'errored' && agentStateWord(session) === 'errored') || hasBrokenOff(session)
/**
 * Tells a failed turn from an agent that ended. A disconnected session goes by its `lastState`,
 * any other by its error code, and one without a code counts as the turn's.
 */
const isOfTurn = ({ state, lastError, lastState }: SessionRecord) =>
  state === 'disconnected' ? lastState === 'errored' : !stopCodes.has(lastError?.code ?? '')

export function taskAttention({
  task,
  sessions,
}: {
  task: TaskSummary
  sessions: readonly SessionRecord[]
}): TaskAttention | null {
  if (task.status !== 'active') return null
  const failed = sessions.filter(hasFailed)
  const turn = failed.find(isOfTurn)
  if (turn) return ['ask', 'failed'].includes(turn.limitOutcome?.kind ?? '') ? 'usage-limit' : 'turn-failed'
  if (failed.length > 0) return 'agent-stopped'
  if (findAwaitedSignIn(task)) return 'sign-in'
  // Failures and an awaited sign-in are told even while another session works. What follows waits
  // until none does.
  if (sessions.some(isSessionWorking)) return null
  if (task.ciFailing) return 'ci-failing'
  if (task.notices?.some(({ kind }) => kind === 'changes-requested')) return 'changes-requested'
  return findWake(task) ? 'woke' : null
}

/** What brought a task back from its hold, until somebody opens it. */
export const findWake = ({ notices }: TaskSummary): TaskNotice | undefined =>
  notices?.find(({ kind }) => kind === wokeNoticeKind)

const alarms: readonly (WakeReason | null)[] = ['ci-failed', 'closed', 'gone']

export function reasonOfAttention(attention: TaskAttention, task: TaskSummary): NeedsYouReason {
  if (attention === 'changes-requested' || attention === 'sign-in') return 'answer'
  if (attention !== 'woke') return 'failed'
  // A wake without a detail becomes null, which the list doesn't hold, so it gives 'answer', as
  // 'approved' does; 'closed' gives 'failed'.
  return alarms.includes((findWake(task)?.detail ?? null) as WakeReason | null) ? 'failed' : 'answer'
}
