import type { AiTriggerInput } from '#common/automations/automation.ts'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, jsonRecord, text, type Changes, type Column } from './record-table.ts'

/** Automations that this machine runs by itself, with the items that their queries have found, and their runs. */

export interface LocalAutomation {
  id: string
  definition: Omit<AiTriggerInput, 'enabled' | 'runHere'>
  enabled: boolean
  /** When it runs or checks its query next; absent while it is switched off. */
  dueAt?: string
  /**
   * The time of the oldest change that the first check of the query saw; empty when that check saw all items. Absent
   * before the first check.
   */
  knownSince?: string
  /** When somebody set the query. Items count as new from this moment on. Absent for automations of older versions. */
  askedAt?: string
  lastRun?: string
  lastRunStatus?: string
  lastRunError?: string
  createdAt: string
  updatedAt: string
}

export interface LocalRun {
  id: string
  triggerId: string
  provider: string
  actionId?: string
  status: string
  sourceKind: string
  sourceRef: string
  sourceUrl?: string
  sourceEventAt: string
  machineId?: string
  failureReason?: string
  createdAt: string
  claimedAt?: string
  finishedAt?: string
}

export interface LocalAutomationStore {
  listLocalAutomations(): LocalAutomation[]
  getLocalAutomation(id: string): LocalAutomation | undefined
  addLocalAutomation(automation: LocalAutomation): void
  updateLocalAutomation(id: string, changes: Changes<LocalAutomation>): void
  /** Deletes the automation with its items and runs. */
  deleteLocalAutomation(id: string): void

  /** When each item was last changed, by the item's reference. */
  listLocalAutomationItems(triggerId: string): Map<string, string>
  noteLocalAutomationItem(triggerId: string, sourceRef: string, changedAt: string): void
  forgetLocalAutomationItems(triggerId: string): void

  /** Adds a run. When there are too many, the oldest finished runs of the automation are deleted. */
  addLocalRun(run: LocalRun): void
  getLocalRun(id: string): LocalRun | undefined
  updateLocalRun(id: string, changes: Changes<LocalRun>): void
  /** The runs of an automation or of all, the newest first. */
  listLocalRuns(triggerId: string | null, beforeRunId: string | null, limit: number): LocalRun[]
  /** The runs for an item, the oldest first. */
  listLocalRunsOfItem(triggerId: string, sourceRef: string): LocalRun[]
  countClaimedLocalRuns(triggerId: string, claimedAfter: string, claimedUntil: string): number
  /** The runs that wait to begin, the oldest first. */
  listQueuedLocalRuns(): LocalRun[]
}

export const keptRunsPerAutomation = 1000

export function createLocalAutomationStore(context: TableContext): LocalAutomationStore {
  const { db } = context
  const automations = createRecordTable<LocalAutomation>(
    context,
    'local_automations',
    {
      id: text,
      definition: jsonRecord as Column<unknown> as Column<LocalAutomation['definition']>,
      enabled: flag,
      dueAt: text,
      knownSince: text,
      askedAt: text,
      lastRun: text,
      lastRunStatus: text,
      lastRunError: text,
      createdAt: text,
      updatedAt: text,
    },
    ['id'],
  )
  const runs = createRecordTable<LocalRun>(
    context,
    'local_automation_runs',
    {
      id: text,
      triggerId: text,
      provider: text,
      actionId: text,
      status: text,
      sourceKind: text,
      sourceRef: text,
      sourceUrl: text,
      sourceEventAt: text,
      machineId: text,
      failureReason: text,
      createdAt: text,
      claimedAt: text,
      finishedAt: text,
    },
    ['id'],
  )
  const selectAll = automations.select('ORDER BY rowid')
  const selectOne = automations.select('WHERE id = ?')
  const remove = db.prepare('DELETE FROM local_automations WHERE id = ?')
  const selectItems = db.prepare<{ ref: string; at: string }>(
    'SELECT source_ref AS ref, changed_at AS at FROM local_automation_items WHERE trigger_id = ?',
  )
  const noteItem = db.prepare(`
    INSERT INTO local_automation_items VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET changed_at = excluded.changed_at`)
  const forgetItems = db.prepare('DELETE FROM local_automation_items WHERE trigger_id = ?')
  const selectRun = runs.select('WHERE id = ?')
  const selectRuns = runs.select(`
    WHERE (?1 IS NULL OR trigger_id = ?1) AND (?2 IS NULL OR rowid < (SELECT rowid FROM local_automation_runs WHERE id = ?2))
    ORDER BY rowid DESC LIMIT ?3`)
  const selectOfItem = runs.select('WHERE trigger_id = ? AND source_ref = ? ORDER BY rowid')
  const countClaimed = db.prepare<{ count: number }>(`
    SELECT count(*) AS count FROM local_automation_runs WHERE trigger_id = ? AND claimed_at > ? AND claimed_at <= ?`)
  const selectQueued = runs.select(`WHERE status = 'queued' ORDER BY rowid`)
  const prune = db.prepare(`
    DELETE FROM local_automation_runs WHERE finished_at IS NOT NULL AND id IN (
      SELECT id FROM local_automation_runs WHERE trigger_id = ? ORDER BY rowid DESC LIMIT -1 OFFSET ${keptRunsPerAutomation})`)

  return {
    listLocalAutomations: () => selectAll.all(),
    getLocalAutomation: (id) => selectOne.get(id),
    addLocalAutomation: (automation) => void automations.insert(automation),
    updateLocalAutomation: (id, changes) => void automations.update({ id }, changes),
    deleteLocalAutomation: (id) => void remove.run(id),

    listLocalAutomationItems: (triggerId) => new Map(selectItems.all(triggerId).map(({ ref, at }) => [ref, at])),
    noteLocalAutomationItem: (...item) => void noteItem.run(...item),
    forgetLocalAutomationItems: (triggerId) => void forgetItems.run(triggerId),

    addLocalRun(run) {
      runs.insert(run)
      prune.run(run.triggerId)
    },
    getLocalRun: (id) => selectRun.get(id),
    updateLocalRun: (id, changes) => void runs.update({ id }, changes),
    listLocalRuns: (...query) => selectRuns.all(...query),
    listLocalRunsOfItem: (...item) => selectOfItem.all(...item),
    countClaimedLocalRuns: (...query) => countClaimed.get(...query)!.count,
    listQueuedLocalRuns: () => selectQueued.all(),
  }
}
