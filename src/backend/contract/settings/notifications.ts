/** What the user can be notified about, in the order of the settings page. */
export const notificationKinds = [
  'replies',
  'questions',
  'permissions',
  'approvals',
  'errors',
  'limits',
  'offers',
] as const

export type NotificationKind = (typeof notificationKinds)[number]

/** The storage key of the switch for one kind on one channel. */
export function notificationKey(kind: NotificationKind, channel: 'desktop' | 'inApp'): string {
  return `notifications.${kind}.${channel}`
}

/** The storage keys of the switches over all kinds, which decide for every kind whose own switch was never set. */
export const desktopNotificationsKey = 'app.desktopNotificationsEnabled'
export const inAppAlertsKey = 'app.inAppAlertsEnabled'
