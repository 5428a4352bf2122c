import { recordOf } from '#common/json/read.ts'
import type { SystemNotification } from '#contract/requests/host.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { currentRequestContext } from '../request-context.ts'
import type { SystemNotifier } from './host-ports.ts'

/** The longest texts of a notification, in characters. */
export const maxNotificationLengths = { id: 256, title: 256, body: 2048, subtitle: 256, groupKey: 256, eventKey: 512 }

/** Shows a notification. Never fails, because a page that gets the answer "not shown" shows it itself. */
export async function showSystemNotification(notifier: SystemNotifier, input: unknown, logger: ScopedLogger) {
  try {
    // Whoever holds a paired device is elsewhere, and doesn't see this desktop.
    const isHere = currentRequestContext().role === 'owner'
    const notification = isHere && notifier.isSupported() ? parseNotification(input) : undefined
    return { shown: notification !== undefined && (await notifier.show(notification)) }
  } catch (err) {
    logger.warn('a notification could not be shown', { err })
    return { shown: false }
  }
}

function parseNotification(input: unknown): SystemNotification | undefined {
  const given = recordOf(input) ?? {}
  const texts: Partial<Record<keyof typeof maxNotificationLengths, string>> = Object.fromEntries(
    Object.entries(maxNotificationLengths).flatMap(([member, maxLength]) => {
      const text = given[member]
      // The cut may split an emoji, and the desktop's bus refuses half of one.
      return typeof text === 'string' ? [[member, text.slice(0, maxLength).toWellFormed()]] : []
    }),
  )
  const { id, title } = texts
  if (id === undefined || title === undefined) return undefined
  return { ...texts, id, title, force: given.force === true, silent: given.silent === true }
}
