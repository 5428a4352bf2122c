import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { NotificationOptions, Shell } from '../shell.ts'
import { escapeMarkup } from './markup.ts'
import { toDictionary, type RemoteObject, type SessionBus } from './session-bus.ts'

const notifications: RemoteObject = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const clickAction = 'default'
const expiresWhenTheDesktopSays = -1

/** Notifications of a Linux desktop. A notification answers null when nothing on the bus shows it. */
export async function createNotifications(
  bus: SessionBus,
  desktopEntry: string,
  logger: ScopedLogger,
): Promise<NonNullable<Shell['notify']>> {
  const shown = new Map<number, NotificationOptions>()
  const forget = (id: number) => {
    const options = shown.get(id)
    shown.delete(id)
    options?.onClose?.()
  }
  const close = (id: number) => void bus.call(notifications, 'CloseNotification', 'u', [id]).catch(() => {})
  let capabilities: readonly string[] = []

  // A click may come together with the answer that names the notification, which has to be known first.
  const onSignal = (signal: string, listener: (id: number, detail: unknown) => void) =>
    bus.onSignal(notifications, signal, (id, detail) => void setImmediate(listener, Number(id), detail))
  await onSignal('ActionInvoked', (id, action) => {
    const options = shown.get(id)
    if (action === clickAction) options?.onClick?.()
    else options?.onAction?.(Number(action))
    // Some leave it there after its click.
    if (options) close(id)
  })
  await onSignal('NotificationClosed', forget)
  await bus.watchService(notifications.service, () => {
    // A new one counts from 1 again, and knows nothing of what the last one showed.
    for (const id of shown.keys()) forget(id)
    capabilities = []
  })

  return async (options) => {
    try {
      // Asking starts a service that the desktop starts on demand.
      if (capabilities.length === 0) capabilities = (await bus.call(notifications, 'GetCapabilities')) as string[]
      const id = await send(options)
      shown.set(id, options)
      return { close: () => close(id) }
    } catch (err) {
      logger.debug('the desktop shows no notifications', { err })
      return null
    }
  }

  async function send(options: NotificationOptions): Promise<number> {
    const { title, subtitle, body, silent = false, actions = [], clickLabel = '' } = options
    const has = (capability: string) => capabilities.includes(capability)
    const text = [subtitle, body].filter(Boolean).join('\n')
    const buttons = actions.flatMap((label, index) => [`${index}`, label])
    const id = await bus.call(notifications, 'Notify', 'susssasa{sv}i', [
      'Orvane',
      0,
      desktopEntry,
      title,
      has('body-markup') ? escapeMarkup(text) : text,
      has('actions') ? [clickAction, clickLabel, ...buttons] : [],
      toDictionary({
        'desktop-entry': ['s', desktopEntry],
        ...(silent ? { 'suppress-sound': ['b', true] } : { 'sound-name': ['s', 'message-new-instant'] }),
      }),
      expiresWhenTheDesktopSays,
    ])
    return Number(id)
  }
}
