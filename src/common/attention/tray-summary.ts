/*
 * Condenses attention targets, tasks and sessions into one report of counts and menu rows, and
 * compares two such reports. `buildTraySummary` keeps one target per place, sorts by urgency and
 * passes the result to `listRows`, which gets each row's wording from `trayRowWords`. That wording
 * judges the task anew with `taskAttention`, so it depends on the sessions passed in as well as on
 * the target. The assistant's chats are summed up apart and add to none of the counts.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeReason } from '#common/tasks/wake.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { compareUrgency, placeOfTarget } from './attention-targets.ts'
import {
  maxNeedsYouRows,
  needsYouReasons,
  type AttentionTarget,
  type NeedsYouReason,
  type NeedsYouReport,
  type NeedsYouRow,
} from './needs-you.ts'
import { isSessionWorking, sessionBucket } from './session-buckets.ts'
import { findWake, taskAttention } from './task-attention.ts'

/**
 * `buildTraySummary` returns this very object when there is nothing to tell, so two idle reports
 * are equal by identity. It is shared and must not be changed in place.
 */
export const emptyTraySummary: NeedsYouReport = {
  count: 0,
  attention: 0,
  urgent: null,
  working: 0,
  rows: [],
  askOrvane: null,
}

export interface TraySummarySource {
  targets: readonly AttentionTarget[]
  tasks: readonly TaskSummary[]
  sessionsByTaskId: ReadonlyMap<string, readonly SessionRecord[]>
  looseSessions: readonly SessionRecord[]
  /** The chats of the docked assistant. */
  askOrvaneChats?: readonly SessionRecord[]
}

/** What waits, in numbers and in the rows of a menu. */
export function buildTraySummary(source: TraySummarySource, t: Translator): NeedsYouReport {
  const { targets, tasks, sessionsByTaskId, looseSessions, askOrvaneChats = [] } = source
  const firstOfPlace = new Map<string | undefined, AttentionTarget>()
  // The first target of a place wins before any sorting, so the order of the source's targets
  // decides which one stands for the place.
  for (const target of targets) {
    const place = placeOfTarget(target)
    if (!firstOfPlace.has(place)) firstOfPlace.set(place, target)
  }
  const kept = [...firstOfPlace.values()].sort(compareUrgency)
  // A task counts once however many of its sessions work, even if it also waits. Loose sessions go
  // by bucket, which leaves out one that needs the person.
  const workingTasks = tasks.filter(({ id }) => sessionsByTaskId.get(id)?.some(isSessionWorking))
  const workingSessions = looseSessions.filter((session) => sessionBucket(session) === 'working')
  const working = workingTasks.length + workingSessions.length
  const askOrvane = summarizeChats(askOrvaneChats)
  if (kept.length === 0 && working === 0 && !askOrvane) return emptyTraySummary

  return {
    count: kept.length,
    attention: kept.filter(({ reason }) => reason !== 'unread').length,
    urgent: kept[0]?.reason ?? null,
    working,
    rows: listRows(kept, source, t),
    askOrvane,
  }
}

function listRows(targets: readonly AttentionTarget[], source: TraySummarySource, t: Translator): NeedsYouRow[] {
  const tasks = new Map(source.tasks.map((task) => [task.id, task]))
  // One row is left for what is only unread.
  const maxAsking = maxNeedsYouRows - (targets.at(-1)?.reason === 'unread' ? 1 : 0)
  const rows: NeedsYouRow[] = []
  for (const target of targets) {
    const { taskId, sessionId, reason } = target
    const task = taskId === null ? undefined : tasks.get(taskId)
    const session = taskId === null ? source.looseSessions.find(({ id }) => id === sessionId) : undefined
    const name = task?.name ?? session?.label
    // Skips instead of stopping, since an unread target further on may still take the row held
    // back. With a limit of 5, seven asking targets and then three unread ones give four asking
    // rows and one unread row, while the report's count stays ten.
    if (name === undefined || rows.length >= (reason === 'unread' ? maxNeedsYouRows : maxAsking)) continue
    const sessions = (task && source.sessionsByTaskId.get(task.id)) ?? []
    rows.push({ ...target, title: name.trim() || t('tray.row.untitled'), ...trayRowWords(reason, task, sessions, t) })
  }
  return rows
}

function summarizeChats(chats: readonly SessionRecord[]): NeedsYouReport['askOrvane'] {
  const reasonOf = { blocked: 'answer', failed: 'failed', unread: 'unread', working: undefined } as const
  // Resting chats share undefined with the working ones, and the filter below drops it. Filtering
  // `needsYouReasons` also gives the result a fixed order.
  const found = new Set(chats.map((chat) => reasonOf[sessionBucket(chat) ?? 'working']))
  const reasons = needsYouReasons.filter((reason) => found.has(reason))
  return reasons.length > 0 ? { reasons } : null
}

/** `task`: nothing for a session without one. */
export function trayRowWords(
  reason: NeedsYouReason,
  task: TaskSummary | undefined,
  sessions: readonly SessionRecord[],
  t: Translator,
): Pick<NeedsYouRow, 'word' | 'detail'> {
  const attention = task ? taskAttention({ task, sessions }) : null
  const wake = task && attention === 'woke' ? findWake(task) : undefined
  // Without a wake, or with a detail that isn't listed, this and the sentence stay undefined and
  // the row falls back to more general words.
  const wakeReason = wakeReasons.find((known) => known === wake?.detail)
  const sentence = wakeReason && wakeSentence(wakeReason, linkLabel(wake!.linkUrl), t)
  if (reason === 'failed') {
    const word = t('tray.row.failed')
    return {
      word,
      detail: sentence ?? (attention && attention !== 'woke' ? t(`dashboard.attention.${attention}`) : word),
    }
  }
  if (wakeReason === 'changes-requested' || attention === 'changes-requested') {
    return { word: t('tray.row.changesRequested'), detail: sentence ?? t('dashboard.attention.changes-requested') }
  }
  if (attention === 'sign-in' && reason === 'answer') {
    return { word: t('dashboard.fact.sign-in'), detail: t('dashboard.attention.sign-in') }
  }
  if (wakeReason && sentence) return { word: t(`dashboard.wake.${wakeReason}`), detail: sentence }
  return { word: t(reason === 'unread' ? 'session.wait.unread' : 'tray.row.waiting'), detail: '' }
}

/**
 * `satisfies` rejects a wrong entry but not a missing one, so a new wake reason has to be added
 * here by hand to get its own sentence.
 */
const wakeReasons = [
  'merged',
  'closed',
  'gone',
  'ci-passed',
  'ci-failed',
  'changes-requested',
  'approved',
  'reviewed',
  'task-done',
  'time',
] as const satisfies readonly WakeReason[]

const wakeSentence = (reason: (typeof wakeReasons)[number], link: string | undefined, t: Translator): string =>
  t(`dashboard.wake.sentence.${reason}`, { link: link ?? t('dashboard.wake.anyLink') })

/** An issue or pull request as people write it: `#12`. */
function linkLabel(url: string): string | undefined {
  // Only a number that ends the path counts: `/owner/name/pull/12/` gives `#12`,
  // `/owner/name/pull/12/files` gives nothing. An address that can't be parsed gives no label
  // either.
  const number = /\/(\d+)\/?$/.exec(URL.parse(url)?.pathname ?? '')?.[1]
  return number && `#${number}`
}

/** Whether two summaries say the same. */
export function traySummariesEqual(one: NeedsYouReport, other: NeedsYouReport): boolean {
  if (one === other) return true
  const sameNumbers = (['count', 'attention', 'urgent', 'working'] as const).every((name) => one[name] === other[name])
  const chats = ({ askOrvane }: NeedsYouReport) => askOrvane?.reasons.join()
  if (!sameNumbers || chats(one) !== chats(other) || one.rows.length !== other.rows.length) return false
  // A member left out here can differ while the reports still pass as equal, so a new one that the
  // menu shows belongs in this list.
  const members = ['taskId', 'title', 'reason', 'detail', 'word', 'sessionId', 'terminalId'] as const
  return one.rows.every((row, index) => members.every((name) => row[name] === other.rows[index]![name]))
}
