import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { StoredTaskStage, TaskStageReport } from '#common/tasks/task-stages.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { applyTaskStageUpdates } from '#ui/work/tasks/task-stages.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

const reportDelayMs = 1000
const retryDelayMs = 15_000

/** Runs once for each key that stays the same for the whole delay, and never twice in a row for one key. */
export function useDebouncedKeyEffect(key: string | null, delay: number, callback: () => void): void {
  const latest = useLatest(callback)
  const lastRun = useRef<string>(undefined)
  useEffect(() => {
    if (key === null || key === lastRun.current) return
    const timer = setTimeout(() => {
      lastRun.current = key
      latest.current()
    }, delay)
    return () => clearTimeout(timer)
  }, [key, delay, latest])
}

export interface ReportJob {
  /** Another one makes everything due again. */
  epoch: number
  reports: readonly TaskStageReport[]
  /** Tasks whose evidence is gone: what was known of them stands. */
  unanchored: ReadonlySet<string>
  /** Nothing while the list isn't here. */
  cachedStages: () => ReadonlyMap<string, TaskStage | null> | undefined
  /** Shows them before the back end answers. */
  record: (reports: readonly TaskStageReport[]) => void
  send: (reports: readonly TaskStageReport[]) => Promise<unknown>
}

export interface StageReporter {
  fire: (job: ReportJob) => void
  /** Tries no more what has failed. */
  dispose: () => void
}

/** Sends one batch at a time. What comes meanwhile is sent together, as it stands then. */
export function createStageReporter(): StageReporter {
  let latest: ReportJob | undefined
  let epoch: number | undefined
  let sent = new Map<string, TaskStage | null>()
  let isRunning = false
  let runsAgain = false
  let isDisposed = false
  let retry: ReturnType<typeof setTimeout> | undefined

  async function runOnce({ reports, unanchored, cachedStages, record, send, ...job }: ReportJob): Promise<void> {
    if (job.epoch !== epoch) {
      epoch = job.epoch
      sent = new Map()
    }
    const due = reports.filter(({ taskId, stage }) => !unanchored.has(taskId) && sent.get(taskId) !== stage)
    const cached = cachedStages()
    const missing = due.filter(({ taskId }) => !cached?.get(taskId))
    if (missing.length > 0) record(missing)
    if (due.length === 0) return
    await send(due)
    // Only what has arrived is done with.
    for (const { taskId, stage } of due) sent.set(taskId, stage)
  }
  async function fire(job: ReportJob): Promise<void> {
    clearTimeout(retry)
    isDisposed = false
    latest = job
    runsAgain = true
    if (isRunning) return
    isRunning = true
    let hasFailed = false
    while (runsAgain) {
      runsAgain = false
      hasFailed = await runOnce(latest).then(
        () => false,
        () => true,
      )
    }
    isRunning = false
    // Nobody fires while no task changes, and the back end would never hear of it.
    if (hasFailed && !isDisposed) retry = setTimeout(() => void fire(latest!), retryDelayMs)
  }
  return {
    fire: (job) => void fire(job),
    dispose() {
      isDisposed = true
      clearTimeout(retry)
    },
  }
}

/** Tells the back end how far the tasks are, as this page sees it. Stands once in a window. */
export function useReportTaskStages(
  reports: readonly TaskStageReport[],
  evidence: ReadonlyMap<string, { evidenceStage: TaskStage | null }>,
): void {
  const { app, events } = useBackendClient()
  const queryClient = useQueryClient()
  const [reporter] = useState(createStageReporter)
  useEffect(() => reporter.dispose, [reporter])
  const [epoch, setEpoch] = useState(0)
  // A back end that has started anew may lack the last reports.
  useEffect(() => events.onReconnect?.(() => setEpoch((before) => before + 1)), [events])

  const unanchored = new Set([...evidence].flatMap(([taskId, { evidenceStage }]) => (evidenceStage ? [] : [taskId])))
  const key = reports.length === 0 ? null : JSON.stringify([epoch, reports, [...unanchored]])
  useDebouncedKeyEffect(key, reportDelayMs, () =>
    reporter.fire({
      epoch,
      reports,
      unanchored,
      cachedStages() {
        const stages = queryClient.getQueryData<readonly StoredTaskStage[]>(queryKeys.taskStages())
        return stages && new Map(stages.map(({ taskId, stage }) => [taskId, stage]))
      },
      record: (rows) => applyTaskStageUpdates(queryClient, rows),
      send: (rows) => app.reportTaskStages([...rows]),
    }),
  )
}
