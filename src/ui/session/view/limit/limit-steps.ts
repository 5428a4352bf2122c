/*
 * Turns the facts about a usage limit into the model that the bar draws. `limitStep` picks one
 * state by precedence: a deferred switch, then waiting, then held messages, then the kind of the
 * outcome. A builder for that state fills in texts, buttons and commands, and `withStarterDecides`
 * may add a line about the session in charge. The functions are plain: time, translator and names
 * arrive in the context, and buttons carry commands as data without running them. Each model has a
 * key made from the session and, in most states, the time of the event.
 */
import type { LimitOutcome, SessionRecord } from '#common/session/record.ts'
import type { UsageSnapshot } from '#common/agents/usage.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { limitOptionConsequences } from './continue-options.ts'
import type { LimitAction, LimitBarModel, LimitContinueOption, LimitMode } from './limit-bar-model.ts'

/** The session that has started this one, and decides about it. */
export interface DecidingSession {
  /** The name of its agent. */
  name: string
  /** The session's name. */
  session: string | undefined
  sessionId: string
  /**
   * When false, the line about this session is shown without a button.
   */
  openable: boolean
}

export interface LimitContext {
  t: Translator
  /**
   * Passed in, so that one model uses a single moment for all its comparisons.
   */
  now: number
  sessionId: string
  /** The account that has reached its limit. */
  accountName: string
  /** The accounts of an automatic change. An account may be gone by now. */
  moveNames: { from: string | undefined; to: string | undefined }
  /** The usage of the earlier account. */
  fromUsage: UsageSnapshot | null
  decidedBy: DecidingSession | undefined
  hintSaved: boolean
  /** Whether the hint about the next limit can be shown. */
  hintAutomatic: boolean
  mode: LimitMode
}

/**
 * Six days. A reset less than this far ahead can't fall on today's weekday of the next week, so a
 * weekday name alone is clear.
 */
const nearDaysMs = 518_400_000

/**
 * The local midnight that begins the day, as a timestamp, so that two times on one day compare as
 * equal.
 */
const dayOf = (at: number) => new Date(at).setHours(0, 0, 0, 0)

/**
 * Words a reset that is still to come, by calendar day and not by hours: seen from 10:00, 1:00 AM
 * in 15 hours is "tomorrow". The callers here use other texts when the time is unknown or has
 * passed.
 */
export function limitWhenText(t: Translator, resetAt: number, now: number): string {
  const format = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(t.locale, options).format(resetAt)
  const time = format({ timeStyle: 'short' })
  const tomorrow = new Date(now)
  // Counting up the date, where adding 24 hours would not do, stays right at the end of a month
  // and on days with a clock change.
  tomorrow.setDate(tomorrow.getDate() + 1)
  if (dayOf(resetAt) === dayOf(now)) return t('session.limitBar.whenToday', { time })
  if (dayOf(resetAt) === dayOf(tomorrow.getTime())) return t('session.limitBar.whenTomorrow', { time })
  const day = format(resetAt - now < nearDaysMs ? { weekday: 'short' } : { month: 'short', day: 'numeric' })
  return t('session.limitBar.whenDay', { day, time })
}

/** The facts about a limit in a session's record. */
export type LimitFacts = Pick<SessionRecord, 'limitHeld' | 'limitOutcome' | 'limitWaiting'>

/** The bar for a session's current state; null while Orvane decides, or when there is no limit. */
export function limitStep(
  context: LimitContext,
  { limitHeld, limitOutcome: outcome, limitWaiting: waiting }: LimitFacts,
  options: readonly LimitContinueOption[],
  /** The option that is offered first. */
  best: LimitContinueOption | undefined,
): LimitBarModel | null {
  // A planned switch wins over waiting and held messages, as it already settles how the session
  // goes on.
  if (outcome?.kind === 'deferred') {
    const accountId = outcome.toAccountId ?? null
    // The name from the context comes first because the account may be missing from the options by
    // now. An outcome without `toAccountId` is matched as null, the id of an option that has no
    // account id.
    const name = context.moveNames.to ?? options.find((option) => option.accountId === accountId)?.name ?? ''
    return deferredSwitchStep(context, { accountId, name, limitAt: outcome.limitAt }, options)
  }
  // Stands before the check for held messages, since a session can be both. `limitHeld` is passed
  // on, so the waiting bar offers to send them as well; the other way round, cancelling the wait
  // would have no button.
  if (waiting) return withStarterDecides(context, waitingStep(context, waiting.releaseAt, limitHeld, options))
  // Works without an outcome too; the reset then counts as unknown.
  if (limitHeld) return heldStep(context, outcome?.releaseAt ?? null, options)
  switch (outcome?.kind) {
    case 'ask':
    case 'failed':
    case 'no-room':
      return withStarterDecides(context, askStep(context, outcome, options, best))
    case 'moved':
      return switchedAutomaticallyStep(context, { at: outcome.at })
    default:
      return null
  }
}

/**
 * Makes a button or menu item from an option. A move keeps the conversation, the other kind starts
 * a new session, and the label says which.
 */
export const moveAction = (
  t: Translator,
  option: LimitContinueOption,
  variant: LimitAction['variant'],
): LimitAction => {
  // When account and agent have the same name, it is said once, as in "New session with Agent
  // Two". Otherwise both are joined with a dot.
  const { adapterName: agent, kind, name: account, otherAgent } = option
  const label =
    kind === 'move'
      ? t('session.limitBar.continueOn', { account })
      : otherAgent
        ? t('session.limitBar.newSessionWith', { agent: account === agent ? agent : `${agent} · ${account}` })
        : t('session.limitBar.newSessionOn', { account })
  // Kind, agent and account together make the id unique enough for a list key: moving to `shared`
  // of agent `one` gives `move:one:shared`. `stopLiveWork` is false, so running work isn't given
  // up by this press alone.
  return {
    id: [option.kind, option.account.baseAdapterId, option.accountId ?? ''].join(':'),
    label,
    description: limitOptionConsequences(t, option).join(' '),
    variant,
    command: kind === 'move' ? { kind: 'move', option, stopLiveWork: false } : { kind: 'start', option },
  }
}

/**
 * Compares by identity, so `first` must be the very object from `options`. A copy would appear
 * both as the main button and in the menu.
 */
const menuOf = (t: Translator, options: readonly LimitContinueOption[], first?: LimitContinueOption) =>
  options.filter((option) => option !== first).map((option) => moveAction(t, option, 'ghost'))

/**
 * Covers three kinds of outcome that leave the decision to the person. They differ in headline and
 * key; the buttons depend on the reset time and on whether there is a best option.
 */
function askStep(
  { accountName, moveNames, now, sessionId, t }: LimitContext,
  { kind, limitAt, releaseAt }: LimitOutcome,
  options: readonly LimitContinueOption[],
  best: LimitContinueOption | undefined,
): LimitBarModel {
  // An unknown reset is not over. A reset at exactly `now` is.
  const isOver = releaseAt != null && releaseAt <= now
  // Includes the kind and the time of the limit, so having dismissed the question doesn't match a
  // later failure or the next limit.
  const key = `${kind}:${sessionId}:${limitAt}`
  // Becomes the main button when there is no best option, and stands beside the main button
  // otherwise.
  const wait: LimitAction = {
    id: 'wait',
    label: t('session.limitBar.wait'),
    description: t('session.limitBar.waitTip'),
    variant: best ? 'secondary' : 'primary',
    command: { kind: 'wait' },
  }
  // Main button once the reset has passed, and an extra one while its time is unknown. The two
  // cases exclude each other, so it appears once at most.
  const retry: LimitAction = {
    id: 'retry',
    label: t('agent.error.tryAgain'),
    variant: isOver ? 'primary' : 'secondary',
    command: { kind: 'retry' },
  }
  // Without a known time of the reset, the person may know better, and can try again.
  const others = releaseAt == null ? [retry] : []
  const titles = {
    failed: moveNames.to
      ? t('session.limitBar.failedTitle', { account: moveNames.to })
      : t('session.limitBar.failedTitleOther'),
    'no-room': t('session.limitBar.noRoomTitle'),
  }
  // With a reset at 1:00 PM and a best option, the main button moves there, and waiting and
  // dismissing stand beside it. Without a best option, waiting is the main button and is left out
  // of `actions`, so it isn't shown twice. After the reset just trying again and dismissing
  // remain, and the menu is empty.
  return {
    step: kind === 'failed' || kind === 'no-room' ? kind : 'ask',
    key,
    tone: 'warning',
    icon: 'limit',
    headline:
      kind === 'failed' || kind === 'no-room' ? titles[kind] : t('session.limitBar.askTitle', { account: accountName }),
    detail: isOver
      ? t('session.limitBar.askOver')
      : releaseAt == null
        ? t('session.limitBar.askUnknown')
        : t('session.limitBar.askResets', { when: limitWhenText(t, releaseAt, now) }),
    busy: false,
    primary: isOver ? retry : best ? moveAction(t, best, 'primary') : wait,
    menu: isOver ? [] : menuOf(t, options, best),
    actions: [...others, ...(best && !isOver ? [wait] : []), dismissAction(t, key)],
    dismissKeys: [key],
  }
}

function waitingStep(
  { now, sessionId, t }: LimitContext,
  releaseAt: number | null,
  isHeld: boolean | undefined,
  options: readonly LimitContinueOption[],
): LimitBarModel {
  // There is no main button, so the menu lists all options. With held messages, sending them comes
  // first and cancelling steps back to the quieter variant. The bar can't be dismissed, as
  // `dismissKeys` is empty and no such action is given. A reset time that has passed is worded
  // like an unknown one.
  return {
    step: 'waiting',
    key: `waiting:${sessionId}:${releaseAt}`,
    tone: 'info',
    icon: 'clock',
    headline: t('session.limitBar.waitingTitle'),
    detail:
      releaseAt === null || releaseAt <= now
        ? t('session.limitBar.waitingDetailUnknown')
        : t('session.limitBar.waitingDetail', { when: limitWhenText(t, releaseAt, now) }),
    busy: false,
    menu: menuOf(t, options),
    actions: [
      ...(isHeld ? [sendNow(t, 'secondary')] : []),
      {
        id: 'cancelWait',
        label: t('session.limitBar.cancelWait'),
        description: t('session.limitBar.cancelWaitTip'),
        variant: isHeld ? 'ghost' : 'secondary',
        command: { kind: 'cancelWait' },
      },
    ],
    dismissKeys: [],
  }
}

/**
 * Takes the same key that the model lists in `dismissKeys`. `LimitBar` recognises the action by
 * its command and draws it as a cross.
 */
const dismissAction = (t: Translator, key: string): LimitAction => ({
  id: 'dismiss',
  label: t('common.dismiss'),
  variant: 'ghost',
  command: { kind: 'dismiss', keys: [key] },
})

/**
 * Shared by the waiting and the held bar, so both send held messages with the same words and
 * command.
 */
const sendNow = (t: Translator, variant: LimitAction['variant']): LimitAction => ({
  id: 'sendNow',
  label: t('session.limitBar.sendNow'),
  description: t('session.limitBar.sendNowTip'),
  variant,
  command: { kind: 'sendNow' },
})

/** The bar after the person has sent a prompt although the account has used up its limit. */
const heldStep = (
  { now, sessionId, t }: LimitContext,
  releaseAt: number | null,
  options: readonly LimitContinueOption[],
): LimitBarModel => ({
  step: 'held',
  key: `held:${sessionId}`,
  tone: 'info',
  icon: 'clock',
  headline: t('session.limitBar.heldTitle'),
  detail:
    releaseAt === null || releaseAt <= now
      ? t('session.limitBar.heldDetailUnknown')
      : t('session.limitBar.heldDetail', { when: limitWhenText(t, releaseAt, now) }),
  busy: false,
  menu: menuOf(t, options),
  actions: [sendNow(t, 'secondary')],
  dismissKeys: [],
})

/**
 * `limitAt` goes into the key alone, so a switch planned after another limit counts as a new one.
 */
interface DeferredSwitch {
  accountId: string | null
  name: string
  limitAt: number
}

/** The bar while the session waits for its background work, and then changes to another account. */
export function deferredSwitchStep(
  { sessionId, t }: Pick<LimitContext, 't' | 'sessionId'>,
  { accountId, limitAt, name: account }: DeferredSwitch,
  options: readonly LimitContinueOption[],
): LimitBarModel {
  // Only a move will do, as a new session on the same account would leave the conversation behind.
  // If the account is gone, nothing is found, and the spread below adds no main button.
  const option = options.find((each) => each.kind === 'move' && each.accountId === accountId)
  // Switching now passes `stopLiveWork: true`, because the background work is the very thing the
  // switch is waiting for.
  return {
    step: 'deferred',
    key: `deferred:${sessionId}:${limitAt}`,
    tone: 'info',
    icon: 'swap',
    headline: t('session.limitBar.deferredTitle', { account }),
    detail: t('session.limitBar.deferredDetail'),
    busy: false,
    ...(option && {
      primary: {
        id: 'switchNow',
        label: t('session.limitBar.switchNow'),
        description: t('session.limitBar.switchNowTip', { account }),
        variant: 'primary',
        command: { kind: 'move', option, stopLiveWork: true },
      },
    }),
    menu: [],
    actions: [
      {
        id: 'waitInstead',
        label: t('session.limitBar.waitInstead'),
        variant: 'secondary',
        command: { kind: 'wait' },
      },
    ],
    dismissKeys: [],
  }
}

/**
 * Message keys by the kind of the usage window that is full. Other kinds get the general text.
 */
const usedUpTexts = {
  '5h': 'session.limitBar.autoFiveHour',
  '7d': 'session.limitBar.autoWeekly',
} as const

/** The bar after Orvane has changed the session's account by itself. */
export function switchedAutomaticallyStep(
  {
    fromUsage,
    moveNames: { from, to },
    sessionId,
    t,
  }: Pick<LimitContext, 't' | 'sessionId' | 'moveNames' | 'fromUsage'>,
  { at }: { at: number },
): LimitBarModel {
  const key = `switched:${sessionId}:${at}`
  // The first window at 100 percent or more gives the reason. With `5h` at 100 and `7d` at 40, the
  // text for five hours is used; if both are full, the order of the windows decides.
  const usedUp = fromUsage?.windows.find(({ usedPct }) => usedPct >= 100)?.kind ?? ''
  // `Object.hasOwn` ignores inherited names such as `toString`, so an unexpected kind falls back
  // to the general text. It also makes the cast below hold.
  const reason = Object.hasOwn(usedUpTexts, usedUp)
    ? usedUpTexts[usedUp as keyof typeof usedUpTexts]
    : 'session.limitBar.autoUsage'
  // Either account may have no name by now, and headline and detail each have a wording without
  // one. The reason is told only if the earlier account has a name.
  return {
    step: 'switched',
    key,
    tone: 'success',
    icon: 'swap',
    headline: to
      ? t('session.limitBar.switchedAutomatically', { account: to })
      : t('session.limitBar.switchedAutomaticallyOther'),
    detail: from ? t(reason, { account: from }) : t('session.limitBar.autoOther'),
    busy: false,
    menu: [],
    actions: [
      {
        id: 'settings',
        label: t('session.limitBar.limitSettings'),
        description: t('session.limitBar.limitSettingsTip'),
        variant: 'ghost',
        command: { kind: 'limitSettings' },
      },
      dismissAction(t, key),
    ],
    dismissKeys: [key],
  }
}

/** Adds that another session decides, when there is one. */
export function withStarterDecides(
  { decidedBy, t }: Pick<LimitContext, 't' | 'decidedBy'>,
  base: LimitBarModel | null,
): LimitBarModel | null {
  // Passes null on, so a caller can wrap a step without checking it first.
  if (!base || !decidedBy) return base
  const { name, openable, session, sessionId } = decidedBy
  // Copies the model and leaves `base` as it is. The label and the command are set together or not
  // at all, which `StarterLine` relies on when it draws the button. A session without a name gets
  // no tip and a shorter label.
  return {
    ...base,
    starterDecides: {
      sentence: t('session.limitBar.starterDecides', { name }),
      name,
      ...(session && { tip: t('chat.emptyState.originSessionTip', { name: session }) }),
      ...(openable && {
        openLabel: session
          ? t('session.limitBar.openStarterIn', { name, session })
          : t('session.limitBar.openStarter', { name }),
        command: { kind: 'openSession', sessionId },
      }),
    },
  }
}
