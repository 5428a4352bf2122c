/*
 * Puts a usage limit into words: a title from the plan window that is used up, and a body from how
 * the session goes on. Names and translator come in from the caller, and nothing is fetched or
 * shown here. An undefined result means that there is nothing to tell yet.
 */
import type { PlanWindowKind } from '#common/agents/usage.ts'
import type { LimitOutcome } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { timeText } from '#ui/work/time/time-text.ts'

export interface LimitNames {
  agent: string
  /** The account that reached the limit. */
  from: string
  /** The one that goes on in its place. */
  to: string
}

const titles = { '7d': 'notification.limit.reachedWeekly', '5h': 'notification.limit.reachedFiveHour' } as const

/** Nothing while it is being decided how to go on. */
export function limitNoticeText(
  { kind, releaseAt, noOtherAccount }: LimitOutcome,
  { agent, from, to }: LimitNames,
  window: PlanWindowKind | undefined,
  t: Translator,
): { title: string; body: string } | undefined {
  // Without a known window the title speaks of the usage limit in general.
  const title = t(window ? titles[window] : 'notification.limit.reachedUsage', { account: from })
  // Covers null and undefined alike. The wordings with a time are chosen by whether this is set;
  // 'moved' and 'deferred' leave it out, as the other account matters there.
  const when = releaseAt == null ? undefined : timeText(releaseAt, Date.now(), t.locale)
  const bodyOf = (): string | undefined => {
    switch (kind) {
      case 'deciding':
        return undefined
      case 'moved':
        return t('notification.limit.moved', { account: to })
      case 'deferred':
        return t('notification.limit.deferred', { account: to })
      case 'failed':
        return when
          ? t('notification.limit.failedAt', { account: to, when })
          : t('notification.limit.failed', { account: to })
      case 'waiting':
        if (noOtherAccount) {
          return when
            ? t('notification.limit.noOtherAccountAt', { agent, when })
            : t('notification.limit.noOtherAccount', { agent })
        }
        return when ? t('notification.limit.waitingAt', { when }) : t('notification.limit.waiting')
      case 'no-room':
        return when ? t('notification.limit.noRoomAt', { when }) : t('notification.limit.noRoom')
      case 'ask':
        return when ? t('notification.limit.askAt', { when }) : t('notification.limit.ask')
    }
  }
  // The only body left undefined on purpose is that of 'deciding', and it drops the title too.
  const body = bodyOf()
  return body === undefined ? undefined : { title, body }
}
