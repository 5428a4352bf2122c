import type { AiTrigger, AiTriggerInput, LaunchedTaskEntry } from '#common/automations/automation.ts'
import type { AutomationRun, AutomationRunEntry, TriggerRunPage } from '#common/automations/run.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { AutomationReportQueue } from './reports/report-queue.ts'
import type { RunWaits } from './runs/run-waits.ts'
import type { AutomationClient } from './service/automation-client.ts'
import { checkTriggerInput } from './trigger-input.ts'

/** What pages and agents do with automations. Refusals are `CodedError`s whose sentence says what to change. */
export interface AiTriggers {
  list(): Promise<AiTrigger[]>
  create(input: AiTriggerInput): Promise<AiTrigger>
  /** Replaces the whole automation by this input. */
  update(id: string, input: AiTriggerInput): Promise<AiTrigger>
  enable(id: string): Promise<AiTrigger>
  disable(id: string): Promise<AiTrigger>
  /**
   * Checks the automation's query, or fires its schedule, also while it is switched off. It doesn't wait for the runs.
   */
  runNow(id: string): Promise<AiTrigger>
  remove(id: string): Promise<void>
  listRuns(id: string, before: string | null, limit: number): Promise<TriggerRunPage>
  /** The newest runs of all automations, and beyond the limit the newest run of each of the tasks. */
  listAutomationRuns(limit: number, waitingTaskIds: string[]): Promise<AutomationRunEntry[]>
  listLaunchedTasks(): LaunchedTaskEntry[]
  /** Ends a run whose agent hasn't begun. */
  stopRun(runId: string): Promise<void>
}

export function createAiTriggers({
  db,
  agent,
  client,
  queue,
  waits,
  onChanged,
}: {
  db: AppDatabase
  agent: Pick<AgentSessionManager, 'listTaskSessions' | 'stopSession'>
  client: AutomationClient
  queue: Pick<AutomationReportQueue, 'claim' | 'noteOutcome'>
  waits: RunWaits
  onChanged: () => Promise<void>
}): AiTriggers {
  async function changing<T>(change: Promise<T>): Promise<T> {
    const answer = await change
    await onChanged()
    return answer
  }

  /** The session of a claimed run that waits to start, because its agent was ready at the claim and no longer is. */
  const findWaitingSession = (taskId: string) => agent.listTaskSessions(taskId).find((each) => each.launchObstacles)

  function toEntries(runs: AutomationRun[]): AutomationRunEntry[] {
    const taskIds = db.getAutomationRunTaskIds(runs.map(({ runId }) => runId))
    return runs.map((run) => {
      const taskId = taskIds.get(run.runId)
      const skippedHere = run.onThisMachine && !run.claimedAt && run.failureCode
      // The service hears of a run when it is claimed and when it has ended, but not when its agent begins.
      const status = run.status === 'claimed' && taskId ? 'running' : run.status
      const isRunning = status === 'running' && taskId !== undefined
      const waitsFor = isRunning ? findWaitingSession(taskId)?.launchObstacles : waits.of(run.runId)
      return {
        ...run,
        status,
        ...(taskId && { taskId }),
        ...(skippedHere && { skippedHere }),
        ...(waitsFor && (isRunning || status === 'queued') && { waitsFor }),
      }
    })
  }

  return {
    list: client.listTriggers,
    async create(input) {
      checkTriggerInput(input)
      return changing(client.createTrigger(input))
    },
    async update(id, input) {
      checkTriggerInput(input)
      return changing(client.updateTrigger(id, input))
    },
    enable: (id) => changing(client.setEnabled(id, true)),
    disable: (id) => changing(client.setEnabled(id, false)),
    runNow: (id) => changing(client.runNow(id)),
    remove: (id) => changing(client.deleteTrigger(id)),
    async listRuns(triggerId, before, limit) {
      const runs = toEntries(await client.listRuns({ triggerId, before, limit }))
      return { runs: runs.map((run) => ({ id: run.runId, ...run })) }
    },
    async listAutomationRuns(limit, waitingTaskIds) {
      const newest = await client.listRuns({ triggerId: null, before: null, limit })
      const missing = db
        .getNewestAutomationRunIds(waitingTaskIds)
        .filter((id) => !newest.some(({ runId }) => runId === id))
      const older = (await Promise.all(missing.map(client.getRun))).filter((run) => run !== undefined)
      return toEntries([...newest, ...older.toSorted((a, b) => b.createdAt.localeCompare(a.createdAt))])
    },
    listLaunchedTasks: () => db.listAutomationRunTasks(),
    async stopRun(runId) {
      const event = (await client.listEvents()).find(({ id }) => id === runId)
      // Claimed first, so that no machine begins it in the same moment.
      if (event && (await queue.claim(event)) === 'claimed') {
        queue.noteOutcome({ event, result: 'aborted', cause: 'person' })
        waits.note(runId, [])
        return
      }
      const taskId = db.getAutomationRunTaskIds([runId]).get(runId)
      const session = taskId && findWaitingSession(taskId)
      if (session) return agent.stopSession(session.id)
      const message = 'This run has begun meanwhile, or is over.'
      throw new CodedError('run_not_waiting', message, { kind: 'conflict' })
    },
  }
}
