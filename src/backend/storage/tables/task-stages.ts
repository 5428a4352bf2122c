/*
 * Keeps for each task an observed stage next to one that was set by hand, in one row of
 * `task_stages`. Reports write the observed part and leave the explicit part alone; setting a
 * stage by hand touches the observed part only while nothing was observed. Both take the id from
 * `tasks`, so nothing is written for a task that doesn't exist. Reads pass over rows in which both
 * stages are null.
 */
import type { StoredTaskStage, ExplicitTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { TableContext } from '../table-context.ts'
import { currentTaskIds } from './tasks.ts'

export interface TaskStageStore {
  getTaskStage(taskId: string): StoredTaskStage | undefined
  /** The stages of the tasks that pages have loaded. */
  listTaskStages(): StoredTaskStage[]
  getTaskStages(taskIds: string[]): StoredTaskStage[]
  /**
   * Stores the stage that was observed for each task, or null without evidence. Answers the stages that changed;
   * deleted tasks are skipped.
   */
  reportTaskStages(reports: { taskId: string; stage: TaskStage | null }[]): StoredTaskStage[]
  /** Sets a stage by hand. Null returns to the observed stage. False when nothing changed. */
  setExplicitTaskStage(taskId: string, explicit: Omit<ExplicitTaskStage, 'setAt'> | null): boolean
}

interface StageRow {
  taskId: string
  stage: TaskStage | null
  /**
   * 1 after a report that named a stage, 0 after a report of null.
   */
  observed: number
  explicitStage: TaskStage | null
  source: ExplicitTaskStage['source']
  sessionId: string | null
  evidenceStage: TaskStage | null
  setAt: string
}

export function createTaskStageStore({ db, transaction }: TableContext): TaskStageStore {
  // The parentheses matter: the queries below append `AND`, which would otherwise bind to the
  // second half of the `OR` alone.
  const selection = `SELECT task_id AS taskId, stage, observed, explicit_stage AS explicitStage, explicit_source AS source,
    explicit_session_id AS sessionId, explicit_evidence AS evidenceStage, explicit_set_at AS setAt FROM task_stages
    WHERE (stage IS NOT NULL OR explicit_stage IS NOT NULL)`
  const selectOne = db.prepare<StageRow>(`${selection} AND task_id = ?`)
  const selectCurrent = db.prepare<StageRow>(`${selection} AND task_id IN (${currentTaskIds}) ORDER BY rowid`)
  // The ids travel as one JSON parameter, so one prepared statement serves lists of different
  // lengths.
  const selectSome = db.prepare<StageRow>(`${selection} AND task_id IN (SELECT value FROM json_each(?)) ORDER BY rowid`)
  // The last `WHERE` makes an equal report count as no change. `IS NOT` is needed because either
  // stage can be null, and `<>` would then give null.
  const observe = db.prepare(`
    INSERT INTO task_stages (task_id, stage, observed, updated_at) SELECT id, ?2, ?2 IS NOT NULL, ?3 FROM tasks WHERE id = ?1
    ON CONFLICT DO UPDATE SET stage = excluded.stage, observed = excluded.observed, updated_at = excluded.updated_at
    WHERE stage IS NOT excluded.stage OR observed <> excluded.observed`)
  // The evidence `?5` also serves as `stage` until something is observed. With 'review' observed,
  // evidence of another stage leaves 'review' in place; null evidence keeps the old `stage` too.
  const setExplicit = db.prepare(`
    INSERT INTO task_stages (task_id, stage, explicit_stage, explicit_source, explicit_session_id, explicit_evidence,
      explicit_set_at, updated_at)
    SELECT id, ?5, ?2, ?3, ?4, ?5, ?6, ?6 FROM tasks WHERE id = ?1
    ON CONFLICT DO UPDATE SET
      stage = iif(observed, stage, coalesce(excluded.stage, stage)), explicit_stage = excluded.explicit_stage,
      explicit_source = excluded.explicit_source, explicit_session_id = excluded.explicit_session_id,
      explicit_evidence = excluded.explicit_evidence, explicit_set_at = excluded.explicit_set_at,
      updated_at = excluded.updated_at`)
  // The last condition gives 0 changes for a task without an explicit stage. `stage` itself stays.
  const clearExplicit = db.prepare(`
    UPDATE task_stages SET explicit_stage = NULL, explicit_source = NULL, explicit_session_id = NULL,
      explicit_evidence = NULL, explicit_set_at = NULL, updated_at = ? WHERE task_id = ? AND explicit_stage IS NOT NULL`)

  // The rest pattern gathers source, session, evidence and time, which are dropped when no stage
  // was set by hand.
  const toStage = ({ taskId, stage, observed, explicitStage, ...explicit }: StageRow): StoredTaskStage => ({
    taskId,
    stage,
    observed: observed === 1,
    explicit: explicitStage && { stage: explicitStage, ...explicit },
  })
  const getTaskStage = (taskId: string) => {
    const row = selectOne.get(taskId)
    return row && toStage(row)
  }

  return {
    getTaskStage,
    listTaskStages: () => selectCurrent.all().map(toStage),
    getTaskStages: (taskIds) => selectSome.all(JSON.stringify(taskIds)).map(toStage),
    reportTaskStages: (reports) =>
      transaction(() => {
        const now = new Date().toISOString()
        // The filter does the writing as well: each report is stored, and those that changed a row
        // are kept.
        const changed = reports.filter(({ taskId, stage }) => observe.run(taskId, stage, now).changes > 0)
        // A report of null can leave both stages null, and `selectOne` hides such a row. The
        // fallback still tells the caller that the stage is gone.
        return changed.map(
          ({ taskId }) => getTaskStage(taskId) ?? { taskId, stage: null, observed: false, explicit: null },
        )
      }),
    setExplicitTaskStage(taskId, explicit) {
      const now = new Date().toISOString()
      if (!explicit) return clearExplicit.run(now, taskId).changes > 0
      const { stage, source, sessionId, evidenceStage } = explicit
      return setExplicit.run(taskId, stage, source, sessionId, evidenceStage, now).changes > 0
    },
  }
}
