import {
  desktopNotificationsKey,
  inAppAlertsKey,
  notificationKey,
  notificationKinds,
  type NotificationKind,
} from '#contract/settings/notifications.ts'

export interface NotificationChannels {
  desktop: boolean
  inApp: boolean
}

export type NotificationPreferences = Record<NotificationKind, NotificationChannels>

/**
 * What is in force for each kind of notification: the user's own switch, else a fallback.
 * `stored` holds the switches that were ever set, by storage key.
 */
export function resolveNotificationPreferences(
  stored: Readonly<Record<string, boolean | undefined>>,
  desktopDefault: boolean,
): NotificationPreferences {
  const allDesktop = stored[desktopNotificationsKey]
  const general: NotificationChannels = {
    desktop: allDesktop ?? desktopDefault,
    inApp: stored[inAppAlertsKey] ?? true,
  }
  const resolve = (kind: NotificationKind, fallback: NotificationChannels): NotificationChannels => ({
    desktop: stored[notificationKey(kind, 'desktop')] ?? fallback.desktop,
    inApp: stored[notificationKey(kind, 'inApp')] ?? fallback.inApp,
  })
  const permissions = resolve('permissions', general)
  const errors = resolve('errors', general)
  return {
    replies: resolve('replies', { desktop: allDesktop ?? false, inApp: false }),
    questions: resolve('questions', general),
    permissions,
    approvals: resolve('approvals', permissions),
    errors,
    limits: resolve('limits', errors),
    offers: resolve('offers', { desktop: false, inApp: true }),
  }
}

const cells = notificationKinds.flatMap((kind) =>
  (['desktop', 'inApp'] as const).map((channel) => ({ kind, channel, key: notificationKey(kind, channel) })),
)

/** The switches that were ever set, by storage key. `read` answers a setting's parsed value. */
export function readNotificationSwitches(read: (key: string) => unknown): Record<string, boolean> {
  const keys = [desktopNotificationsKey, inAppAlertsKey, ...cells.map(({ key }) => key)]
  return Object.fromEntries(keys.map((key) => [key, read(key)]).filter(([, on]) => typeof on === 'boolean'))
}

/** What is in force for the cell of the matrix that is stored under `key`. */
export function notificationSwitchInForce(key: string, read: (key: string) => unknown): boolean | undefined {
  const cell = cells.find((each) => each.key === key)
  return cell && resolveNotificationPreferences(readNotificationSwitches(read), true)[cell.kind][cell.channel]
}
