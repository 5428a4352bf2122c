import type { SystemNotification } from '#contract/requests/host.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { NotificationOptions, Shell, ShownNotification } from '#platform/shell.ts'

export interface NotificationRequest extends SystemNotification {
  actions?: readonly string[]
}

export interface NotificationAnswers extends Pick<NotificationOptions, 'link'> {
  onClick: () => void
  onAction: (index: number) => void
}

/** The one place from which this program's notifications come, whoever asks for them. Keys hold for one machine. */
export interface DesktopNotifications {
  /** Whether it counts as shown. */
  show(machine: string, request: NotificationRequest, answers: NotificationAnswers): Promise<boolean>
  withdraw(machine: string, groupKey: string): void
}

export interface NotificationOutlet {
  notify: NonNullable<Shell['notify']>
  clickLabel: () => string
  logger: ScopedLogger
}

/** Several windows report the same event within this time. */
const repeatedMs = 10_000

export function createDesktopNotifications(
  // The person is in a main window of that machine, and sees there what happens.
  { isWatched, ...outlet }: NotificationOutlet & { isWatched: (machine: string) => boolean },
): DesktopNotifications {
  const groups: NotificationGroups = new Map()
  /** What was shown lately, or is about to be. */
  const recent = new Map<string, { at: number; isShown: Promise<boolean> }>()

  return {
    async show(machine, request, answers) {
      const { id, eventKey = id, groupKey, force = false } = request
      const now = Date.now()
      for (const [key, { at }] of recent) if (now - at > repeatedMs) recent.delete(key)
      const key = JSON.stringify([machine, eventKey])
      const known = recent.get(key)
      if (known) return known.isShown
      if (!force && isWatched(machine)) return false

      const group = groupKey === undefined ? null : JSON.stringify([machine, groupKey])
      const isShown = showNativeNotification(groups, outlet, request, group, answers)
      recent.set(key, { at: now, isShown })
      // What nobody saw is no reason to keep the next one back.
      if (!(await isShown)) recent.delete(key)
      return isShown
    },
    withdraw: (machine, groupKey) => withdraw(groups, JSON.stringify([machine, groupKey])),
  }
}

/** The last notification of each group, which the desktop may still be about to show. */
type NotificationGroups = Map<string, Promise<ShownNotification | null>>

const withdraw = (groups: NotificationGroups, groupKey: string) =>
  void groups.get(groupKey)?.then((shown) => shown?.close())

/** Takes the place of the group's last notification. Answers whether the desktop shows it. */
export async function showNativeNotification(
  groups: NotificationGroups,
  { notify, clickLabel, logger }: NotificationOutlet,
  { title, body, subtitle, silent = false, actions = [] }: NotificationRequest,
  groupKey: string | null,
  answers: NotificationAnswers,
): Promise<boolean> {
  const forget = () => {
    if (groupKey !== null && groups.get(groupKey) === showing) groups.delete(groupKey)
  }
  const showing = notify({
    title,
    ...(body !== undefined && { body }),
    ...(subtitle !== undefined && { subtitle }),
    silent,
    actions,
    clickLabel: clickLabel(),
    ...answers,
    onClose: forget,
  }).catch((err: unknown) => {
    logger.warn('failed to show notification', { err: String(err) })
    return null
  })
  if (groupKey !== null) {
    withdraw(groups, groupKey)
    groups.set(groupKey, showing)
  }
  const isShown = (await showing) !== null
  if (!isShown) forget()
  return isShown
}
