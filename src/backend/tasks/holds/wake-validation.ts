/*
 * Finds out whether a wake condition can still occur, and words the refusal if it can't. The rules
 * yield a code, and the message is then looked up by that code and by whether any pull request
 * will do. The reading of times is shared with the evaluation and the scheduler, so that a text
 * accepted here means the same moment there.
 */
import type { WakeCondition } from '#common/tasks/wake.ts'
import { isOpenLink, type WakeContext } from './wake-context.ts'

const refusals = {
  'ci-not-pending': 'CI is not running on that pull request, so it cannot finish.',
  'checks-unreadable': "Orvane can't read checks on the pull request's host, so it can't tell when they finish.",
  'no-open-pr': 'That pull request is not linked to this task or is no longer open, so the condition cannot fire.',
  'self-target': 'A task cannot wait for itself to be done.',
  'mutual-wait': 'That task itself waits for this one to be done, so neither would ever come back.',
  'task-unavailable': 'That task is missing, archived or already done, so it cannot become done later.',
  'bad-time': 'That is not a valid ISO 8601 date and time.',
  'time-past': 'That time has already passed, so it cannot arrive.',
  'time-too-far': 'That time is more than a year away; pick a nearer one.',
}

type RefusalCode = keyof typeof refusals

const anyPullRequestRefusals: Partial<typeof refusals> = {
  'ci-not-pending': 'CI is not running on any open pull request of this task, so it cannot finish.',
  'no-open-pr': 'This task has no open pull request, so the condition cannot fire.',
}

/**
 * 366 days of 86_400_000 ms, so a full leap year is still accepted.
 */
const longestWaitMs = 31_622_400_000

/**
 * Reads a time in ISO 8601; NaN for anything else. `Date.parse` alone finds a date in nearly any text, and begins a
 * bare day in UTC.
 */
export const parseWakeTime = (at: string): number =>
  /^\d{4}-\d\d-\d\d(?:$|[T ]\d\d:)/i.test(at) ? Date.parse(at.length === 10 ? `${at}T00:00` : at) : NaN

/** Says why a condition can't occur; null when it can. */
export function validateWakeCondition(
  wake: WakeCondition,
  context: WakeContext,
): { code: RefusalCode; message: string } | null {
  const code = findRefusal(wake, context)
  if (!code) return null
  const isOfAny = 'anyPr' in wake && wake.anyPr
  return { code, message: (isOfAny && anyPullRequestRefusals[code]) || refusals[code] }
}

function findRefusal(wake: WakeCondition, { now, selfTaskId, links, tasks }: WakeContext): RefusalCode | undefined {
  if (wake.on === 'time') {
    const wait = parseWakeTime(wake.at) - now
    // This must come before the comparisons: both are false for NaN, and the bad time would be
    // accepted.
    if (Number.isNaN(wait)) return 'bad-time'
    return wait <= 0 ? 'time-past' : wait > longestWaitMs ? 'time-too-far' : undefined
  }
  if (wake.on === 'task-done') {
    if (wake.taskId === selfTaskId) return 'self-target'
    const target = tasks.get(wake.taskId)
    if (!target || target.archived || target.done) return 'task-unavailable'
    // If a waits for b and b for c, then c may not wait for a.
    return target.waitsForSelf ? 'mutual-wait' : undefined
  }
  // A link under removal can't begin a wait, though one that already runs goes on, since
  // `isOpenLink` still accepts it.
  const open = links.filter((link) => isOpenLink(link) && !link.removing && (wake.anyPr || link.url === wake.prUrl))
  if (open.length === 0) return 'no-open-pr'
  if (wake.on !== 'ci' || open.some(({ checks }) => checks === 'pending')) return undefined
  // One readable host among the open links is enough to blame the checks rather than the host.
  return open.some(({ hasReadableChecks }) => hasReadableChecks) ? 'ci-not-pending' : 'checks-unreadable'
}
