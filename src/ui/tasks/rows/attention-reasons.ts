/*
 * Works out why a task's row asks for attention, and words what a task on hold waits for.
 * `attentionReasons` builds an ordered list from the session's wait, the task's signal and the
 * other states, and leaves out what would be said twice. `holdUntilText` makes a short label and a
 * full sentence from a wake condition, in the shape that `attentionReasons` takes as `holdUntil`.
 * Both work only from their arguments, with the time passed in as `now`.
 */
import type { TaskAttention } from '#common/attention/task-attention.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeCondition, WakeReason } from '#common/tasks/wake.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { timeText } from '#ui/work/time/time-text.ts'
import type { SessionWait } from '#ui/session/view/status/attention.ts'

/** What a task on hold waits for. */
export interface HoldUntilText {
  wake: WakeCondition
  label: string
  sentence: string
}

type WaitReason = Extract<SessionWait, { waiting: true }>

/** One of the things that a task's row says of why it needs the person. */
export type AttentionReason =
  | { kind: 'wait'; reason: WaitReason | { reason: 'terminal' | 'unread' } }
  | ({ kind: 'hold-until' } & HoldUntilText)
  | { kind: 'woke'; reason: WakeReason; url: string }
  | { kind: 'retry-wait'; label: string; tip: string }
  | { kind: 'signal'; signal: Exclude<TaskAttention, 'woke'> }
  | { kind: 'attention'; state: string }

interface ReasonOptions {
  terminalBlocked: boolean
  anyUnread: boolean
  signal: TaskAttention | null
  holdUntil?: HoldUntilText | null
  woke?: { reason: WakeReason; url: string } | null
  retryWait?: { label: string; tip: string } | null
}

/** The most telling first. `states`: what the task's sessions say beside that. */
export function attentionReasons(
  wait: SessionWait,
  states: readonly string[],
  { terminalBlocked, anyUnread, signal, holdUntil = null, woke = null, retryWait = null }: ReasonOptions,
): AttentionReason[] {
  const waitReason = wait.waiting ? wait : undefined
  const isUnread = waitReason?.reason === 'unread'
  const reasons: AttentionReason[] = []
  // An unread wait is held back for the end of the list, since it is the least telling.
  if (waitReason && !isUnread) reasons.push({ kind: 'wait', reason: waitReason })
  // A session that waits for its terminal has already put this reason in, so it is not added
  // again.
  if (terminalBlocked && waitReason?.reason !== 'terminal') {
    reasons.push({ kind: 'wait', reason: { reason: 'terminal' } })
  }
  if (holdUntil) reasons.push({ kind: 'hold-until', ...holdUntil })
  if (woke) reasons.push({ kind: 'woke', ...woke })
  // A planned retry takes the place of the bare failure, and is ignored for other signals. The
  // signal `woke` adds nothing here, because the `woke` option above carries its reason and
  // address.
  if (signal === 'turn-failed' && retryWait) reasons.push({ kind: 'retry-wait', ...retryWait })
  else if (signal && signal !== 'woke') reasons.push({ kind: 'signal', signal })
  // Requested changes can come both as the signal and as a state. The state is dropped only if the
  // signal says the same.
  const told = states.filter((state) => state !== 'changes-requested' || signal !== 'changes-requested')
  reasons.push(...told.map((state) => ({ kind: 'attention', state }) as const))
  // Two sources can say unread, but one entry comes of it. The session's own wait is preferred, as
  // it holds more than the bare reason.
  if (anyUnread || isUnread)
    reasons.push({ kind: 'wait', reason: waitReason && isUnread ? waitReason : { reason: 'unread' } })
  return reasons
}

interface HoldContext {
  /** How people call a pull request, by its address. */
  pullRequestLabels: ReadonlyMap<string, string>
  tasksById: ReadonlyMap<string, Pick<TaskSummary, 'name'>>
  now: number
}

/**
 * The part of the message key for each condition. A closed pull request is worded under `merge`.
 * The constant type lets the keys built from it be checked against the known messages.
 */
const conditionKeys = { ci: 'ci', review: 'review', 'pr-closed': 'merge' } as const

export function holdUntilText(
  wake: WakeCondition,
  { pullRequestLabels, tasksById, now }: HoldContext,
  t: Translator,
): HoldUntilText {
  switch (wake.on) {
    case 'task-done': {
      // `||` also catches a name that is empty after trimming, which `??` would let through. A
      // task that is not in the map gets the same fallback.
      const name = tasksById.get(wake.taskId)?.name.trim() || t('dashboard.needs.holdUntil.taskFallback')
      const label = t('dashboard.needs.holdUntil.task', { name })
      return { wake, label, sentence: t('dashboard.needs.holdUntil.taskFull', { name }) }
    }
    case 'time': {
      // `Date.parse` gives milliseconds, the unit that `now` must have too.
      const when = timeText(Date.parse(wake.at), now, t.locale)
      const label = t('dashboard.needs.holdUntil.time', { when })
      return { wake, label, sentence: t('dashboard.needs.holdUntil.timeFull', { when }) }
    }
    default: {
      const key = conditionKeys[wake.on]
      const label = t(`dashboard.needs.holdUntil.${key}`)
      if (wake.prUrl === undefined) return { wake, label, sentence: t(`dashboard.needs.holdUntil.${key}AnyFull`) }
      // Without a known label the sentence shows the address itself. The label stays general in
      // either case.
      const pr = pullRequestLabels.get(wake.prUrl) ?? wake.prUrl
      return { wake, label, sentence: t(`dashboard.needs.holdUntil.${key}Full`, { pr }) }
    }
  }
}
