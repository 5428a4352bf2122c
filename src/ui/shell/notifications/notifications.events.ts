import { recordOf, textOf } from '#common/json/read.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { answerNotification, connectNotifications } from './show-notification.ts'

/** Clicks come from the desktop of this window, or from that of its back end. */
export default (({ client }) => {
  connectNotifications(client)
  getHostBridge()?.notifications?.onActioned?.(({ id, action }) => answerNotification(id, action))
  return { 'notification-clicked': (clicked) => answerNotification(textOf(recordOf(clicked)?.id) ?? '') }
}) satisfies EventSlot
