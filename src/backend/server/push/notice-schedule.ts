import type { PushAction, PushIcon } from '#common/remote-access/web-push.ts'
import type { PushSubscriptionStore, ShownNotice } from '#backend/storage/tables/push-subscriptions.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { OfferRef } from './action-tokens.ts'
import type { TaskTarget } from './deep-links.ts'

export interface PushNotice {
  /** Identifies the notice. Devices group notices by it, too. */
  key: string
  kind: 'request' | 'done' | 'approval' | 'program-block' | 'program-done'
  title: string
  body: string
  icon: PushIcon
  target: TaskTarget
  /** Whether the notice still applies. Asked before a delayed one is sent. */
  isCurrent: () => boolean
  answer?: AnswerOffer
  /** The time before which the notice isn't sent, in milliseconds. */
  notBefore?: number
}

/** A notice that may come from an earlier back end. Of those, only what is needed to withdraw them is known. */
type KnownNotice = ShownNotice & Partial<Pick<PushNotice, 'isCurrent'>>

/** The buttons of a notice for approving and denying. */
export interface AnswerOffer {
  ref: OfferRef
  actions: PushAction[]
}

/** Keeps the notices that are due or shown, one per key. Those that a person can answer outlive the back end. */
export interface NoticeSchedule {
  raise(notice: PushNotice): void
  find(key: string): KnownNotice | undefined
  listKeys(prefix: string): string[]
  withdraw(key: string): void
  clear(): void
}

export interface NoticeOutlet {
  show(notice: PushNotice, at: number): void
  /** Removes a notice from the devices. Answers whether all of them will learn about it. */
  withdraw(notice: ShownNotice): Promise<boolean>
}

interface NoticeScheduleOptions {
  /** Stores which notices are shown on the devices while no back end runs. */
  store: Pick<PushSubscriptionStore, 'noteShownNotice' | 'forgetShownNotice' | 'listShownNotices'>
  outlet: NoticeOutlet
  isDesktopAttended: () => boolean
  logger: ScopedLogger
}

/**
 * How long a notice waits while somebody sits at the desktop, so that they can answer there before their phone rings.
 */
const attendedDelayMs = 60_000

interface Entry {
  notice: KnownNotice
  sent: boolean
  timer?: NodeJS.Timeout
}

export function createNoticeSchedule({
  store,
  outlet,
  isDesktopAttended,
  logger,
}: NoticeScheduleOptions): NoticeSchedule {
  const entries = new Map(
    store.listShownNotices().map((notice): [string, Entry] => [notice.key, { notice, sent: true }]),
  )

  let isClosed = false
  /**
   * Notices that could not be removed from the devices, because a push service wasn't reached. The next notice tries it
   * again, and so does the next back end.
   */
  const unheard = new Map<string, ShownNotice>()

  async function takeBack(notice: ShownNotice) {
    const { key } = notice
    unheard.delete(key)
    try {
      const isHeard = await outlet.withdraw(notice)
      // One of the same key may stand there by now.
      if (entries.has(key) || isClosed) return
      if (isHeard) store.forgetShownNotice(key)
      else unheard.set(key, notice)
    } catch (err) {
      logger.warn('a notice could not be withdrawn', { key, err })
    }
  }

  function withdraw(key: string) {
    const entry = entries.get(key)
    if (!entry) return
    clearTimeout(entry.timer)
    entries.delete(key)
    if (entry.sent) void takeBack(entry.notice)
  }

  return {
    raise(notice) {
      const before = entries.get(notice.key)
      clearTimeout(before?.timer)
      const entry: Entry = { notice, sent: before?.sent ?? false }
      entries.set(notice.key, entry)
      const at = Date.now()
      const send = () => {
        entry.sent = true
        if (notice.kind !== 'done' && notice.kind !== 'program-done') store.noteShownNotice(notice)
        outlet.show(notice, at)
        unheard.delete(notice.key)
        for (const withdrawn of unheard.values()) void takeBack(withdrawn)
      }
      const waitMs = Math.max(isDesktopAttended() ? attendedDelayMs : 0, (notice.notBefore ?? at) - at)
      if (waitMs <= 0) return send()
      entry.timer = setTimeout(() => {
        try {
          if (notice.isCurrent()) send()
          else withdraw(notice.key)
        } catch (err) {
          logger.warn('a delayed notice failed', { key: notice.key, err })
        }
      }, waitMs).unref()
    },
    find: (key) => entries.get(key)?.notice,
    listKeys: (prefix) => [...entries.keys()].filter((key) => key.startsWith(prefix)),
    withdraw,
    clear() {
      isClosed = true
      for (const { timer } of entries.values()) clearTimeout(timer)
      entries.clear()
    },
  }
}
