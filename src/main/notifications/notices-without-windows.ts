/*
 * Raises notices for this computer from the back end's events while no main window shows it. The
 * notices get their words from `wordsFor`, which gives none while a page can do the job, and go
 * through the schedule's outlet to the shared desktop notifier. A second listener withdraws the
 * notice of a question once its session is no longer blocked. It works whether or not windows are
 * open, so it also clears what a page has shown under the same key. Both stop when the app exits.
 */
import { randomUUID } from 'node:crypto'
import { requestNoticeKey } from '#common/attention/notice-rule.ts'
import { sessionBucket } from '#common/attention/session-buckets.ts'
import { readNotificationSwitches, resolveNotificationPreferences } from '#common/settings/notification-preferences.ts'
import { settings } from '#contract/settings/values.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { createNotices } from '#backend/server/push/follow-notices.ts'
import { createReplyReader } from '#backend/server/push/last-reply.ts'
import { createNoticeSchedule } from '#backend/server/push/notice-schedule.ts'
import { createNoticeWords, type WordsFor } from '#backend/server/push/notice-words.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { linkOf } from '../scheme/install-scheme.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { DesktopNotifications } from './system-notifier.ts'

/** Pages notify the person of what waits. While none of this computer is open, this does. */
export function followWithoutWindows(
  { shell, root, windows, quitting, translate, ...desktop }: DesktopContext,
  notifications: DesktopNotifications,
): void {
  const { db, events, agent, approvals, terminal } = root
  const logger = desktop.logger.child('notices')
  // Windows that show a remote machine don't count, so local questions are still told of while
  // those alone are open.
  const hasPage = () => windows.list('main').some((window) => windows.machineOf(window) === localMachine)
  const isSwitchedOn = (category: Parameters<WordsFor>[0]) =>
    resolveNotificationPreferences(
      readNotificationSwitches((key) => db.getSettingParsed(key)),
      true,
    )[category].desktop

  const notices = createNotices({
    events,
    agent,
    approvals,
    logger,
    readLastReply: createReplyReader(agent),
    listTerminals: () => terminal.listTerminals(),
    // Checked anew at each call, so opening a window or changing a switch takes effect without a
    // restart.
    wordsFor: (category) =>
      !quitting.isTearingDown() && !hasPage() && isSwitchedOn(category)
        ? createNoticeWords(db, translate())
        : undefined,
    schedule: createNoticeSchedule({
      // The system takes them away when Orvane quits.
      store: { listShownNotices: () => [], noteShownNotice() {}, forgetShownNotice() {} },
      isDesktopAttended: () => false,
      logger,
      outlet: {
        show({ key: groupKey, title, body, target }) {
          // Only a value of exactly false mutes the notice; anything else leaves the sound on.
          const silent = db.getSettingParsed(settings['notifications.sound'].key) === false
          // The notifier uses the id as event key when none is given, so a fresh id keeps two
          // notices of one group from being taken for repeats of one event. The group key still
          // lets the later one replace the earlier.
          const request = { id: randomUUID(), title, body, groupKey, silent }
          const answers = { onClick: () => void windows.showTarget(target), onAction() {}, link: linkOf(shell, target) }
          void notifications.show(localMachine, request, answers)
        },
        async withdraw({ key }) {
          notifications.withdraw(localMachine, key)
          return true
        },
      },
    }),
  })
  const stop = notices.follow()
  const stopWithdrawing = withdrawAnswered(events, notifications)
  shell.app.onExit(async () => {
    stop()
    stopWithdrawing()
  })
}

/** The page that has told of a question may have closed before somebody answers it on another device. */
export const withdrawAnswered = (
  events: BackendEventEmitter,
  notifications: Pick<DesktopNotifications, 'withdraw'>,
): (() => void) =>
  listen(events, {
    'state-changed'(session) {
      // Withdrawing a group without a notification does nothing, so nobody has to remember which
      // sessions had one.
      if (sessionBucket(session) !== 'blocked') notifications.withdraw(localMachine, requestNoticeKey(session.id))
    },
  })
