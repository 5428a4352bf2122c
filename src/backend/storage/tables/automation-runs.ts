import type { TableContext } from '../table-context.ts'

/**
 * The runs of automations that this machine touched. A run is recorded before the cloud is asked for it, and its
 * verdict before it is reported, so that neither is lost when the program ends in between.
 */

export type AutomationRunVerdict = 'complete' | 'fail' | 'dismiss'

/** The state of a run: `claiming`, then `open`, then the state with which it was closed. */
export type AutomationRunState = 'claiming' | 'open' | (string & {})

export interface AutomationRunKey {
  runId: string
  /** `schedule`, or the git host or tracker that fired the run. */
  provider: string
  /** The item that has triggered the run. */
  sourceRef: string
  /** Identifies the sign-in under which the run was claimed. */
  authDigest?: string | null
}

export interface AutomationRunLaunch {
  runId: string
  provider: string
  sourceKind: string | null
  sourceRef: string
  taskId: string
  triggerId?: string | null
  /**
   * Identifies the automation's settings at the launch. A scheduled automation continues only a task with the same key.
   */
  launchKey?: string | null
}

export interface AutomationRun {
  runId: string
  provider: string
  sourceKind: string | null
  sourceRef: string
  triggerId: string | null
  taskId: string | null
  sessionId: string | null
  launchKey: string | null
  state: AutomationRunState
  pendingVerdict: AutomationRunVerdict | null
  pendingReason: string | null
  authDigest: string | null
  createdAt: string
  updatedAt: string
}

/** A worktree that an automation made for its task and that may be reclaimed. */
export interface RetainedAutomationWorktree {
  taskId: string
  taskStatus: string
  taskUpdatedAt: string
  repoId: string
  worktreeId: string
  path: string | null
  boundAt: string
}

/** The runs of automations. Every write gets its time from the caller. */
export interface AutomationRunStore {
  /** Records that the run is about to be claimed; leaves an open run alone. */
  beginAutomationRunClaim(run: AutomationRunKey, now: string): void
  /** Marks a claimed run as open. False when no claim was waiting. */
  promoteAutomationRunClaim(runId: string, now: string): boolean
  /** Forgets a run whose claim was lost or refused. */
  forgetAutomationRunClaim(runId: string): void
  listPendingAutomationRunClaims(): AutomationRun[]

  openAutomationRunReport(run: AutomationRunKey, now: string): void
  setAutomationRunReportTask(run: AutomationRunKey, taskId: string, now: string): void
  setAutomationRunReportSession(runId: string, sessionId: string | null, now: string): void
  /** Notes the verdict of a run. Only the first one counts; false for a later one. */
  setAutomationRunReportVerdict(
    run: AutomationRunKey,
    verdict: AutomationRunVerdict,
    reason: string | null,
    now: string,
  ): boolean
  closeAutomationRunReport(runId: string, state: AutomationRunState, now: string): void
  getAutomationRunReport(runId: string): AutomationRun | undefined
  listOpenAutomationRunReports(): AutomationRun[]

  recordAutomationRunLaunch(launch: AutomationRunLaunch, now: string): void
  /** The newest launch for an item whose task still exists, and how many runs that task has had for it. */
  findLatestAutomationRunLaunch(
    provider: string,
    sourceRef: string,
    triggerId: string | null,
  ): { runId: string; taskId: string; launchKey: string | null; taskRuns: number } | null
  /** The tasks of runs. Here and in the lists below, runs whose task was deleted are left out. */
  getAutomationRunTaskIds(runIds: string[]): Map<string, string>
  /** The newest run of each task. */
  getNewestAutomationRunIds(taskIds: string[]): string[]
  /** The tasks that automations have launched, the latest first. */
  listAutomationRunTasks(): { taskId: string; triggerId?: string }[]
  /** @uncalled */
  listRetainedAutomationWorktrees(taskId?: string): RetainedAutomationWorktree[]
}

const selection = `run_id AS runId, provider, source_kind AS sourceKind, source_ref AS sourceRef, trigger_id AS triggerId,
  task_id AS taskId, session_id AS sessionId, launch_key AS launchKey, state, pending_verdict AS pendingVerdict,
  pending_reason AS pendingReason, auth_digest AS authDigest, created_at AS createdAt, updated_at AS updatedAt`

const startOver = `provider = excluded.provider, source_ref = excluded.source_ref, state = excluded.state, task_id = NULL,
  session_id = NULL, pending_verdict = NULL, pending_reason = NULL, auth_digest = excluded.auth_digest,
  updated_at = excluded.updated_at`

export function createAutomationRunStore({ db }: TableContext): AutomationRunStore {
  const insertNew = `INSERT INTO automation_runs (run_id, provider, source_ref, auth_digest, state, created_at, updated_at)`
  const beginClaim = db.prepare(`
    ${insertNew} VALUES (?1, ?2, ?3, ?4, 'claiming', ?5, ?5)
    ON CONFLICT DO UPDATE SET ${startOver}, created_at = excluded.created_at WHERE state <> 'open'`)
  const openReport = db.prepare(`
    ${insertNew} VALUES (?1, ?2, ?3, ?4, 'open', ?5, ?5) ON CONFLICT DO UPDATE SET ${startOver} WHERE state <> 'open'`)
  const promote = db.prepare(`
    UPDATE automation_runs SET state = 'open', updated_at = ? WHERE run_id = ? AND state = 'claiming'`)
  const forget = db.prepare(`DELETE FROM automation_runs WHERE run_id = ? AND state = 'claiming'`)
  const setTask = db.prepare(`
    INSERT INTO automation_runs (run_id, provider, source_ref, auth_digest, state, task_id, created_at, updated_at)
    VALUES (?1, ?2, ?3, ?4, 'open', ?5, ?6, ?6)
    ON CONFLICT DO UPDATE SET task_id = excluded.task_id, updated_at = excluded.updated_at WHERE state = 'open'`)
  const setSession = db.prepare(`
    UPDATE automation_runs SET session_id = ?, updated_at = ? WHERE run_id = ? AND state = 'open'`)
  const setVerdict = db.prepare(`
    INSERT INTO automation_runs
      (run_id, provider, source_ref, auth_digest, state, pending_verdict, pending_reason, created_at, updated_at)
    VALUES (?1, ?2, ?3, ?4, 'open', ?5, ?6, ?7, ?7)
    ON CONFLICT DO UPDATE SET
      pending_verdict = excluded.pending_verdict, pending_reason = excluded.pending_reason, updated_at = excluded.updated_at
    WHERE state = 'open' AND pending_verdict IS NULL`)
  const close = db.prepare(`
    UPDATE automation_runs SET state = ?, pending_verdict = NULL, updated_at = ? WHERE run_id = ? AND state = 'open'`)
  const recordLaunch = db.prepare(`
    INSERT INTO automation_runs
      (run_id, provider, source_kind, source_ref, task_id, trigger_id, launch_key, state, created_at, updated_at)
    VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, 'open', ?8, ?8)
    ON CONFLICT DO UPDATE SET
      source_kind = excluded.source_kind, trigger_id = excluded.trigger_id, task_id = excluded.task_id,
      launch_key = excluded.launch_key, updated_at = excluded.updated_at`)

  const selectOne = db.prepare<AutomationRun>(`SELECT ${selection} FROM automation_runs WHERE run_id = ?`)
  const selectInState = db.prepare<AutomationRun>(
    `SELECT ${selection} FROM automation_runs WHERE state = ? ORDER BY created_at, rowid`,
  )
  const selectLatestLaunch = db.prepare<{ runId: string; taskId: string; launchKey: string | null; taskRuns: number }>(`
    SELECT run.run_id AS runId, run.task_id AS taskId, run.launch_key AS launchKey, (
      SELECT count(*) FROM automation_runs AS other WHERE other.task_id = run.task_id
        AND other.provider = run.provider AND other.source_ref = run.source_ref AND other.trigger_id IS run.trigger_id
    ) AS taskRuns
    FROM automation_runs AS run JOIN tasks ON tasks.id = run.task_id AND tasks.status <> 'archived'
    WHERE run.provider = ? AND run.source_ref = ? AND run.trigger_id IS ?
    ORDER BY run.created_at DESC, run.rowid DESC LIMIT 1`)
  const selectTasksOfRuns = db.prepare<{ runId: string; taskId: string }>(`
    SELECT run_id AS runId, task_id AS taskId FROM automation_runs JOIN tasks ON tasks.id = task_id
    WHERE run_id IN (SELECT value FROM json_each(?))`)
  // Beside an aggregate `max`, SQLite takes the other columns from the row that has the maximum.
  const selectNewestRuns = db.prepare<{ runId: string }>(`
    SELECT run_id AS runId, max(automation_runs.created_at) FROM automation_runs JOIN tasks ON tasks.id = task_id
    WHERE task_id IN (SELECT value FROM json_each(?)) GROUP BY task_id`)
  const selectLaunchedTasks = db.prepare<{ taskId: string; triggerId: string | null }>(`
    SELECT task_id AS taskId, trigger_id AS triggerId, max(automation_runs.created_at) AS launchedAt
    FROM automation_runs JOIN tasks ON tasks.id = task_id GROUP BY task_id ORDER BY launchedAt DESC, automation_runs.rowid DESC`)

  const retainedColumns = `tasks.id AS taskId, tasks.status AS taskStatus, tasks.updated_at AS taskUpdatedAt,
    worktrees.repo_id AS repoId, worktrees.id AS worktreeId, worktrees.path, bound.added_at AS boundAt`
  const isRetained = `worktrees.gone_at IS NULL AND worktrees.recreated_at IS NULL AND worktrees.is_main = 0
    AND worktrees.created_by IS NOT NULL
    AND EXISTS (SELECT 1 FROM automation_runs WHERE automation_runs.task_id = bound.task_id)`
  // CROSS JOIN keeps this order: few worktrees are left on disk, while bindings pile up over the years.
  const selectRetained = db.prepare<RetainedAutomationWorktree>(`
    SELECT ${retainedColumns} FROM worktrees CROSS JOIN task_worktrees AS bound ON bound.worktree_id = worktrees.id
    CROSS JOIN tasks ON tasks.id = bound.task_id WHERE ${isRetained} ORDER BY bound.added_at, worktrees.id`)
  const selectRetainedOfTask = db.prepare<RetainedAutomationWorktree>(`
    SELECT ${retainedColumns} FROM task_worktrees AS bound CROSS JOIN worktrees ON worktrees.id = bound.worktree_id
    CROSS JOIN tasks ON tasks.id = bound.task_id
    WHERE bound.task_id = ? AND ${isRetained} ORDER BY bound.added_at, worktrees.id`)

  const keyColumns = ({ runId, provider, sourceRef, authDigest = null }: AutomationRunKey) =>
    [runId, provider, sourceRef, authDigest] as const

  return {
    beginAutomationRunClaim: (run, now) => void beginClaim.run(...keyColumns(run), now),
    promoteAutomationRunClaim: (runId, now) => promote.run(now, runId).changes > 0,
    forgetAutomationRunClaim: (runId) => void forget.run(runId),
    listPendingAutomationRunClaims: () => selectInState.all('claiming'),

    openAutomationRunReport: (run, now) => void openReport.run(...keyColumns(run), now),
    setAutomationRunReportTask: (run, taskId, now) => void setTask.run(...keyColumns(run), taskId, now),
    setAutomationRunReportSession: (runId, sessionId, now) => void setSession.run(sessionId, now, runId),
    setAutomationRunReportVerdict: (run, verdict, reason, now) =>
      setVerdict.run(...keyColumns(run), verdict, reason, now).changes > 0,
    closeAutomationRunReport: (runId, state, now) => void close.run(state, now, runId),
    getAutomationRunReport: (runId) => selectOne.get(runId),
    listOpenAutomationRunReports: () => selectInState.all('open'),

    recordAutomationRunLaunch({ runId, provider, sourceKind, sourceRef, taskId, triggerId, launchKey }, now) {
      recordLaunch.run(runId, provider, sourceKind, sourceRef, taskId, triggerId ?? null, launchKey ?? null, now)
    },
    findLatestAutomationRunLaunch: (provider, sourceRef, triggerId) =>
      selectLatestLaunch.get(provider, sourceRef, triggerId) ?? null,
    getAutomationRunTaskIds: (runIds) =>
      new Map(
        runIds.length === 0
          ? []
          : selectTasksOfRuns.all(JSON.stringify(runIds)).map(({ runId, taskId }) => [runId, taskId]),
      ),
    getNewestAutomationRunIds: (taskIds) =>
      taskIds.length === 0 ? [] : selectNewestRuns.all(JSON.stringify(taskIds)).map(({ runId }) => runId),
    listAutomationRunTasks: () =>
      selectLaunchedTasks.all().map(({ taskId, triggerId }) => ({ taskId, ...(triggerId !== null && { triggerId }) })),
    listRetainedAutomationWorktrees: (taskId) =>
      taskId === undefined ? selectRetained.all() : selectRetainedOfTask.all(taskId),
  }
}
