import { toDictionary, type SessionBus } from './session-bus.ts'

const dockService = 'com.canonical.Unity'

/**
 * Shows a count on the program's icon in the dock. Docks find the program by its desktop entry, and nobody tells whether
 * one listens.
 */
export async function createLauncherBadge(bus: SessionBus, desktopEntry: string): Promise<(count: number) => void> {
  let shown = 0
  const send = () =>
    bus.sendSignal('/com/canonical/unity/launcherentry/1', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
      `application://${desktopEntry}.desktop`,
      toDictionary({ count: ['x', shown], 'count-visible': ['b', shown > 0] }),
    ])
  await bus.watchService(dockService, (isThere) => {
    if (isThere && shown > 0) send()
  })
  return (count) => {
    shown = count
    send()
  }
}
