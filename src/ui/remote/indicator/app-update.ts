import type { PlainMessageKey } from '#contract/messages/english.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { checkForUpdates, restartToUpdate, useAppUpdates } from '#ui/shell/updates/app-updates.ts'

export type AppUpdatePhase = 'ready' | 'idle' | 'up-to-date' | 'checking' | 'downloading' | 'installing' | 'unavailable'

/** What to do about an application that is older than the host's server. */
export const appOlderBodyKeys: Readonly<Record<Exclude<AppUpdatePhase, 'unavailable'>, PlainMessageKey>> = {
  ready: 'remote.popover.appOlderBody',
  idle: 'remote.host.appOlderCheckBody',
  'up-to-date': 'remote.host.appOlderCheckBody',
  checking: 'remote.host.appOlderCheckingBody',
  downloading: 'remote.host.appOlderDownloadingBody',
  installing: 'remote.host.appOlderInstallingBody',
}

/** Updates of this application, as far as they matter to whoever looks at a host. */
export function useAppUpdateCheck(): { phase: AppUpdatePhase; check: () => void; restart: () => void } {
  const { row } = useAppUpdates()
  return { phase: phaseOf(row), check: checkForUpdates, restart: restartToUpdate }
}

function phaseOf(row: ReturnType<typeof useAppUpdates>['row']): AppUpdatePhase {
  if (!getHostBridge()?.updater) return 'unavailable'
  switch (row) {
    case 'ready':
    case 'checking':
    case 'downloading':
    case 'up-to-date':
      return row
    case 'waiting':
    case 'restarting':
      return 'installing'
    case 'found':
      return 'downloading'
    default:
      return 'idle'
  }
}
