import { buildAttentionModel } from '#common/attention/attention-model.ts'
import { collectAttentionTargets, compareUrgency } from '#common/attention/attention-targets.ts'
import { needsYouReasons, type NeedsYouReport, type NeedsYouRow } from '#common/attention/needs-you.ts'
import { buildTraySummary } from '#common/attention/tray-summary.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { TrayLevel } from './tray-status.ts'

export interface WaitingRow extends NeedsYouRow {
  machine: string
}

/** What waits on all machines together. */
export interface WaitingTasks extends Omit<NeedsYouReport, 'rows'> {
  rows: readonly WaitingRow[]
}

/** Answers how to say of this computer's tasks what its windows would, while none is open. */
export function createLocalSummary({
  db,
  agent,
  terminal,
  events,
}: Pick<BackendRoot, 'db' | 'agent' | 'terminal' | 'events'>): (translate: Translator) => NeedsYouReport {
  // Agents change far more often than tasks, and thousands of those take a while to read.
  let tasks: readonly TaskSummary[] | null = null
  const forget = () => void (tasks = null)
  listen(events, { 'tasks-changed': forget, 'task-rows-changed': forget })
  return (translate) => {
    tasks ??= db.listOpenTaskSummaries().map(toTaskSummary)
    const model = buildAttentionModel({ tasks, sessions: agent.listSessions(), terminals: terminal.listTerminals() })
    return buildTraySummary({ ...model, targets: collectAttentionTargets(model, 'needs-you') }, translate)
  }
}

/** Joins the reports of all machines. This computer comes first among what is equally urgent. */
export function joinReports(reports: ReadonlyMap<string, NeedsYouReport>): WaitingTasks {
  const all = [...reports.values()]
  const sum = (read: (report: NeedsYouReport) => number) => all.reduce((total, report) => total + read(report), 0)
  const rows = [...reports]
    .sort(([one], [other]) => Number(other === localMachine) - Number(one === localMachine))
    .flatMap(([machine, report]) => report.rows.map((row) => ({ ...row, machine })))
    .sort(compareUrgency)
  const reasons = needsYouReasons.filter((reason) => all.some(({ askOrvane }) => askOrvane?.reasons.includes(reason)))
  return {
    count: sum(({ count }) => count),
    attention: sum(({ attention }) => attention),
    working: sum(({ working }) => working),
    urgent: needsYouReasons.find((reason) => all.some(({ urgent }) => urgent === reason)) ?? null,
    rows,
    askOrvane: reasons.length > 0 ? { reasons } : null,
  }
}

/** How urgent a machine's report is: `none` when its tasks and chats all rest. */
export const levelOfReport = ({ urgent, working, askOrvane }: NeedsYouReport): TrayLevel =>
  needsYouReasons.find((reason) => reason === urgent || askOrvane?.reasons.includes(reason)) ??
  (working > 0 ? 'working' : 'none')
