/*
 * Writes automations and their past runs straight into the database, with all times counted back
 * from now. `add` stores a definition and returns its trigger id and provider, which `addRun`
 * spreads into each run together with what set it off. Runs that name a task are also tied to it
 * by a launch record.
 */
import { randomUUID } from 'node:crypto'
import { runEndReasons } from '#common/automations/run-end-reasons.ts'
import { dayMs } from '#common/schedules/time-zones.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { LocalAutomation, LocalRun } from '#backend/storage/tables/local-automations.ts'
import { stoppedByLimitReason } from '#backend/tasks/automations/records.ts'
import type { PlacedTask } from './tasks.ts'

/**
 * Adds one automation of each kind, with runs that ended in every way. None is due for a year, so none starts anything.
 */
export function addAutomations({ db, orbiterInstallation }: BackendRoot, [cart, , , upgrade]: PlacedTask[]): void {
  // Takes the first and the fourth task, so a profile with fewer than four tasks gets no
  // automations.
  if (!cart || !upgrade) return
  // Takes fractions and negative numbers: 0.01 is about 14 minutes ago, and -365 is a year ahead.
  const daysAgo = (days: number) => new Date(Date.now() - days * dayMs).toISOString()
  const rootFolder = db.getRepos().find(({ id }) => id === upgrade.repoId)?.path

  function add(definition: LocalAutomation['definition'], lastRunStatus: string, enabled = true) {
    const [id, createdAt] = [randomUUID(), daysAgo(30)]
    // A disabled automation gets no `dueAt` at all. An enabled one is due in a year.
    const times = { createdAt, updatedAt: createdAt, lastRun: daysAgo(0.01), ...(enabled && { dueAt: daysAgo(-365) }) }
    db.addLocalAutomation({ id, definition, enabled, lastRunStatus, ...times })
    return { triggerId: id, provider: definition.provider }
  }

  type Source = Pick<LocalRun, 'triggerId' | 'provider' | 'sourceKind' | 'sourceRef' | 'sourceUrl'>
  // A run lasts 0.005 days, about 7 minutes, so `days` has to be larger than that or the run would
  // end in the future. Just a run with a task counts as claimed.
  function addRun(source: Source, days: number, status: string, failureReason?: string, task?: PlacedTask) {
    const [id, at] = [randomUUID(), daysAgo(days)]
    const times = {
      sourceEventAt: at,
      createdAt: at,
      finishedAt: daysAgo(days - 0.005),
      ...(task && { claimedAt: at }),
    }
    db.addLocalRun({ id, ...source, status, failureReason, machineId: orbiterInstallation.installId, ...times })
    if (!task) return
    // The launch and the report refer to the run by its id, so they follow the insert.
    db.recordAutomationRunLaunch({ ...source, runId: id, taskId: task.taskId }, at)
    db.closeAutomationRunReport(id, status, at)
  }

  const nightly = add(
    {
      name: 'Keep the dependencies fresh',
      provider: 'schedule',
      prompt: 'Upgrade what has a new patch release, and run the tests.',
      rootFolder,
      scheduleRRule: 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=7;BYMINUTE=30',
      scheduleTimezone: 'Europe/Madrid',
      scheduleStartDate: daysAgo(30).slice(0, 10),
      taskGroup: 'Housekeeping',
    },
    'success',
  )
  const query = 'repo:example/shop is:issue is:open label:agent'
  const issues = add(
    { name: 'Fix labelled issues', provider: 'github', query, actionId: 'default-implement' },
    'success',
  )
  const jira = { provider: 'jira', domain: 'example.atlassian.net', query: 'project = SHOP', rootFolder } as const
  add({ name: 'Plan new tickets', ...jira, actionId: 'default-plan', runOnce: true }, 'failed', false)

  // A scheduled run has no outside source, so it refers to its own automation and has no address.
  const night = { ...nightly, sourceKind: 'schedule', sourceRef: nightly.triggerId }
  // `issue(41)` gives `example/shop#41`. `addTasks` links that same issue to the cart task, which
  // the run below gets.
  const issue = (number: number) => ({
    ...issues,
    sourceKind: 'issue',
    sourceRef: `example/shop#${number}`,
    sourceUrl: `https://github.com/example/shop/issues/${number}`,
  })
  // Together these end as `expired`, `done`, `failed` and `dismissed`, the exact set that
  // `profile.test.ts` expects.
  addRun(night, 3, 'expired', 'superseded')
  addRun(night, 2, 'done', undefined, upgrade)
  addRun(issue(41), 1.5, 'done', undefined, cart)
  addRun(night, 0.5, 'failed', runEndReasons.usageLimit, upgrade)
  addRun(issue(44), 0.2, 'dismissed', stoppedByLimitReason)
  addRun(issue(45), 0.1, 'failed', "no-agent: Scripted isn't signed in")
}
