/*
 * Joins two sources of notifications to one desktop notifier: the back end, through a function
 * kept in the shell state, and pages, through two channels. Both share one notifier, so repeats
 * and groups are recognised across them. A click on a page's notification is first tried as a jump
 * to its target, then as a reopening of the remote machine, and last it brings a window forward
 * and tells the page. Where the platform has no `notify`, nothing is installed.
 */
import { windowEvents, type NotificationActioned } from '#contract/desktop-channels/host-bridge.ts'
import type { SystemNotifier } from '#backend/server/host/host-ports.ts'
import type { Shell } from '#platform/shell.ts'
import type { Page } from '#platform/page.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { linkOf } from '../scheme/install-scheme.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { DesktopShellState } from '../windows/shell-state.ts'
import { routeOf } from '../windows/shown-target.ts'
import { followWithoutWindows } from './notices-without-windows.ts'
import { parseNotificationRequest } from './notification-request.ts'
import { createDesktopNotifications } from './system-notifier.ts'

/** Shows notifications for the back end, which is opened before there are windows to bring forward. */
export const createSystemNotifier = (shell: Shell, state: DesktopShellState): SystemNotifier => ({
  isSupported: () => shell.notify !== null,
  // Until `installNotifications` has filled the state, or where it returned early, this answers
  // false, which means not shown.
  show: (notification) => state.showNotification?.(notification) ?? false,
})

/** Windows and back end show notifications through the desktop, each event once. */
export function installNotifications(desktop: DesktopContext): void {
  const { shell, root, state, windows, offer } = desktop
  const { notify } = shell
  if (!notify) return
  const notifications = createDesktopNotifications({
    notify,
    clickLabel: () => desktop.translate()('common.view'),
    isWatched: (machine) =>
      windows.list('main').some((window) => window.focused && windows.machineOf(window) === machine),
    logger: desktop.logger.child('system-notifier'),
  })

  state.showNotification = (notification) =>
    notifications.show(localMachine, notification, {
      onClick() {
        windows.showMain()
        root.events.emit('notification-clicked', { id: notification.id })
      },
      onAction() {},
    })

  void desktop.afterStart.then(() => followWithoutWindows(desktop, notifications))

  // A page whose window no longer belongs to a machine is taken for one of this computer.
  const machineOf = ({ window }: Page) => windows.machineOf(window) ?? localMachine
  offer({
    async 'native:notifications:show'(page, value) {
      const request = parseNotificationRequest(value)
      if (!request) return { shown: false }
      const { id, target } = request
      const machine = machineOf(page)
      // For the page it counts as shown, which would show it itself otherwise.
      if (state.connectionManager?.findSaved(machine)?.notificationsMuted) return { shown: true }
      // The click may come long after the page has gone, so this looks again before each message.
      const tellPage = (actioned: NotificationActioned) => {
        if (!page.destroyed) page.send(windowEvents.notificationActioned, actioned)
      }
      const bringForward = () => (page.window.destroyed ? windows.showMain() : windows.bringToFront(page.window))
      const shown = await notifications.show(machine, request, {
        onClick() {
          const isShown =
            target && (machine === localMachine ? windows.showTarget(target) : windows.targets.reveal(target, machine))
          // Without a target this is falsy, and the click goes on to the page.
          if (isShown) return
          // The person has closed the window of that machine since, or shows something else in it.
          const isAway = windows.machineOf(page.window) !== machine
          // The machine is compared at the click, not when the notification was shown. A closed
          // window has no machine, so it counts as away. If `reopenOnRemote` is absent or
          // declines, the steps below still bring a window forward.
          if (isAway && state.reopenOnRemote?.(machine, target && routeOf(target))) return
          bringForward()
          tellPage({ id })
        },
        // An action reports its index and leaves the windows where they are.
        onAction: (action) => tellPage({ id, action }),
        link: target && linkOf(shell, target, machine),
      })
      return { shown }
    },
    'native:notifications:withdraw': (page, groupKey) => {
      if (typeof groupKey === 'string') notifications.withdraw(machineOf(page), groupKey)
    },
  })
}
