/*
 * Turns tasks, their sessions, git inputs and stored stages into the rows that the dashboard
 * lists. The writer remembers the rows of its last call and hands back the same objects where
 * nothing differs; otherwise `writeRow` weighs the evidence for the stage and then picks the
 * bucket from it. Moved rows and rows of pending launches are made apart from that memory, as
 * plain copies or new objects.
 */
import type { TaskStage } from '#common/records/task-stage.ts'
import { dashboardTaskBucket, type BucketContext, type TaskRow } from '#common/attention/task-rows.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ExplicitStage } from '#common/tasks/completion/effective-stage.ts'
import type { EvidenceCorrelation, EvidenceContext } from '#common/tasks/completion/evidence.ts'
import { assignPullRequestsToUnits, type Ownership } from '#common/tasks/completion/ownership.ts'
import { taskStageEvidence, type StageEvidence } from '#common/tasks/completion/stage-evidence.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { PendingLaunch, PendingLaunchPhase } from '../launch/pending-launch.ts'
import { correlationKey, type TaskStageInputs } from '../stages/stage-inputs.ts'
import { taskRowComparator } from './task-order.ts'

/** A task in a list of the dashboard. */
export interface DashboardTaskRow extends TaskRow {
  kind: 'task'
  title: string
  stageSource: StageEvidence['source']
  /** Null while nothing shows it. */
  stageEvidence: TaskStage | null
  /** Below a hold. */
  stageUnderlying: TaskStage
  /** Who has set the task aside. */
  stageHoldSource?: string
  /** The task looks done, and a worktree still has changes. */
  localChanges: boolean
  /** The task is still being launched. */
  pendingLaunch?: PendingLaunchPhase
}

/**
 * The writer compares what it finds in here by identity, so a list, map or record that changes has
 * to be replaced by a new one. A change made in place can go unseen.
 */
export interface TaskRowSource {
  tasks: readonly TaskSummary[]
  sessionsByTaskId: ReadonlyMap<string, readonly SessionRecord[]>
  inputs: TaskStageInputs
  stages: readonly StoredTaskStage[]
  /** The names of the repositories, by id. */
  repoNames: ReadonlyMap<string, string>
  context: BucketContext
  now: number
}

const noSessions: readonly SessionRecord[] = []
const byActivity = taskRowComparator('updated')
const recentMs = 24 * 60 * 60 * 1000

interface WrittenRow {
  /** All that the row was made of, in a fixed order: what is the task's own, and what was looked up for it. */
  own: readonly unknown[]
  lookedUp: readonly unknown[]
  row: DashboardTaskRow
}

/**
 * Compares lengths and then each part with ===. A row whose number of worktrees has changed thus
 * counts as changed, and `undefined` matches nothing, not even an empty list.
 */
const isSame = (one: readonly unknown[], other: readonly unknown[] | undefined) =>
  one.length === other?.length && one.every((part, index) => part === other[index])

/**
 * Stamps are compared as text, which follows time as long as they are ISO stamps of one format.
 * Without sessions, `updatedAt` stands.
 */
const latestOf = (task: TaskSummary, sessions: readonly SessionRecord[]) =>
  sessions.reduce((latest, { lastActiveAt }) => (lastActiveAt > latest ? lastActiveAt : latest), task.updatedAt)

/**
 * Writes the rows of all tasks, the latest first: lists that sort them are mostly done then. A row of which nothing has
 * changed stays the same object, and so does their list.
 */
export function createTaskRowWriter(): (source: TaskRowSource) => readonly DashboardTaskRow[] {
  // The rows of the call before, by task. Each call builds a new map from the tasks it is given,
  // so a task that has gone is forgotten.
  let written = new Map<string, WrittenRow>()
  let last: readonly DashboardTaskRow[] = []
  let lastShared: readonly unknown[] = []
  return ({ tasks, sessionsByTaskId, inputs, stages, repoNames, context, now }) => {
    const shared = [inputs, stages, repoNames]
    const isSharedSame = isSame(shared, lastShared)
    lastShared = shared
    const stageRows = new Map(stages.map((row) => [row.taskId, row]))
    const next = new Map<string, WrittenRow>()
    const rows = tasks.map((task) => {
      const { id, worktreeEntries } = task
      const sessions = sessionsByTaskId.get(id) ?? noSessions
      const known = written.get(id)
      // An unchanged list of sessions may be another object, since all sessions come in one.
      const kept = known && isSame(sessions, known.row.sessions) ? known.row.sessions : sessions
      const lastActivityAt = latestOf(task, kept)
      // The clock enters the comparison as this yes or no, so a later `now` by itself rewrites no
      // row until the limit is crossed. A task last active at 11:00 is written again once 11:00 of
      // the next day has passed.
      const isRecent = now - Date.parse(lastActivityAt) <= recentMs
      // Another set of blocked tasks leaves the row alone unless this task has joined or left it.
      const own = [task, kept, context.blockedTerminalTaskIds.has(id), isRecent]
      const isOwnSame = known !== undefined && isSame(own, known.own)
      // Most changes are those of one task. The others need no closer look.
      if (isOwnSame && isSharedSame) {
        next.set(id, known)
        return known.row
      }
      // Each repository counts once, and one without a known name drops out: worktrees in r, r and
      // x, with r alone named 'shop', give 'shop'.
      const repoText = [...new Set(worktreeEntries.map(({ repoId }) => repoId))]
        .flatMap((repoId) => repoNames.get(repoId) ?? [])
        .join(', ')
      const stageRow = stageRows.get(id)
      const lookedUp = [
        stageRow,
        inputs.taskPrLinkCheckouts.get(id),
        repoText,
        ...worktreeEntries.flatMap(({ worktreeId }) => [
          inputs.worktreeGit.get(worktreeId),
          inputs.correlations.get(correlationKey(worktreeId, id)),
        ]),
      ]
      const row =
        isOwnSame && isSame(lookedUp, known.lookedUp)
          ? known.row
          : writeRow({ task, sessions: kept, lastActivityAt, repoText, stageRow }, inputs, context, now)
      next.set(id, { own, lookedUp, row })
      return row
    })
    written = next
    // Ties are settled by id, so the same rows come out in the same order and can be compared with
    // the last list one by one.
    const sorted = rows.toSorted(byActivity)
    if (!isSame(sorted, last)) last = sorted
    return last
  }
}

interface RowSource {
  task: TaskSummary
  sessions: readonly SessionRecord[]
  lastActivityAt: string
  repoText: string
  stageRow: StoredTaskStage | undefined
}

/**
 * Correlations are stored by worktree and task together. The evidence takes them by worktree
 * alone, so this picks those of the one task and leaves out a worktree that has none.
 */
function evidenceContextOf(task: TaskSummary, inputs: TaskStageInputs): EvidenceContext {
  const correlations = new Map<string, EvidenceCorrelation>()
  for (const { worktreeId } of task.worktreeEntries) {
    const found = inputs.correlations.get(correlationKey(worktreeId, task.id))
    if (found) correlations.set(worktreeId, found)
  }
  return { gitByWorktree: inputs.worktreeGit, correlations, linkCheckouts: inputs.taskPrLinkCheckouts }
}

export const ownershipOf = (task: TaskSummary, inputs: TaskStageInputs): Ownership =>
  assignPullRequestsToUnits(task, evidenceContextOf(task, inputs))

function writeRow(source: RowSource, inputs: TaskStageInputs, context: BucketContext, now: number): DashboardTaskRow {
  const { task, sessions, lastActivityAt, repoText, stageRow } = source
  const lastObservedStages = new Map(stageRow?.stage ? [[task.id, stageRow.stage]] : [])
  const explicitStages = new Map<string, ExplicitStage>(stageRow?.explicit ? [[task.id, stageRow.explicit]] : [])
  const found = taskStageEvidence(task, { lastObservedStages, explicitStages }, ownershipOf(task, inputs))
  // Being archived beats whatever stage was found; the findings stay readable in `stageEvidence`
  // and `stageUnderlying`.
  const stage: TaskRow['stage'] = task.status === 'archived' ? 'archived' : found.stage
  const row = { task, sessions, stage, stageSettled: found.settled, lastActivityAt }
  return {
    ...row,
    kind: 'task',
    id: task.id,
    title: task.name,
    bucket: dashboardTaskBucket(row, now, false, context),
    sortStamp: lastActivityAt,
    repoText,
    stageSource: found.source,
    stageEvidence: found.noEvidence ? null : found.evidence,
    stageUnderlying: found.underlying,
    localChanges: found.localChanges,
    ...(task.hold && { stageHoldSource: task.hold.source }),
  }
}

/** The row of a task that the person has moved, until the back end tells of it. */
export function stageMovedRow(row: DashboardTaskRow, stage: TaskRow['stage'], now: number): DashboardTaskRow {
  const wasActive = row.task.status === 'active'
  const task: TaskSummary = wasActive ? row.task : { ...row.task, status: 'active', hold: null }
  // The negated comparison also holds for an unreadable stamp, which parses to NaN and is then
  // replaced. A held task last active at 10:00 and moved at 12:00 gets 12:00, while an active one
  // keeps its stamp and so its place by activity.
  const isOlder = !(Date.parse(row.lastActivityAt) >= now)
  const lastActivityAt = !wasActive && isOlder ? new Date(now).toISOString() : row.lastActivityAt
  const moved = { ...row, task, stage, lastActivityAt, sortStamp: lastActivityAt }
  if (stage === 'archived') moved.stageSettled = false
  return { ...moved, bucket: dashboardTaskBucket(moved, now) }
}

/** Rows for launches whose tasks aren't listed yet. */
export function pendingLaunchRows(
  launches: readonly PendingLaunch[],
  listed: ReadonlySet<string>,
  repoNames: ReadonlyMap<string, string>,
  now: number,
): DashboardTaskRow[] {
  const time = new Date(now).toISOString()
  return launches
    .filter(({ taskId }) => !listed.has(taskId))
    .map(({ taskId, taskName, repoIds, phase }) => {
      // The worktrees have no ids to go by yet. Each gets one put together from task and
      // repository, such as 't:r', so that two repositories of a launch differ.
      const task: TaskSummary = {
        id: taskId,
        name: taskName,
        createdAt: time,
        updatedAt: time,
        status: 'active',
        hold: null,
        projectId: null,
        prompt: '',
        worktreeEntries: repoIds.map((repoId) => ({
          taskId,
          repoId,
          worktreeId: `${taskId}:${repoId}`,
          branch: null,
          addedAt: time,
          goneAt: null,
        })),
        issueLinks: [],
        prLinks: [],
        fsResourceIds: [],
        folderPath: null,
      }
      // Nothing is weighed here: the row stands under running from the start, with an unsettled
      // 'exploration' as its stage, until its task is in `listed` and the filter above drops it.
      return {
        kind: 'task',
        id: taskId,
        title: taskName,
        task,
        sessions: noSessions,
        stage: 'exploration',
        stageSettled: false,
        stageSource: 'evidence',
        stageEvidence: null,
        stageUnderlying: 'exploration',
        localChanges: false,
        bucket: 'running',
        lastActivityAt: time,
        sortStamp: time,
        repoText: repoIds.flatMap((repoId) => repoNames.get(repoId) ?? []).join(', '),
        pendingLaunch: phase,
      }
    })
}
