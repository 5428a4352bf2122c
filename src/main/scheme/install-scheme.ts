import { join } from 'node:path'
import { entityLink } from '#common/links/entity-link.ts'
import { appLinkScheme } from '#common/links/link-route.ts'
import type { ShownTarget } from '#contract/desktop-channels/host-bridge.ts'
import { userDataFolder } from '#platform/folders.ts'
import { launchCommand } from '#platform/updater/release.ts'
import type { Shell } from '#platform/shell.ts'
import { pagesFolder } from '#server/built-files.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { localMachine } from '../windows/app-windows.ts'

/** Whether this instance opens links. One that was started on a folder of its own is only a guest. */
const opensLinks = ({ app }: Shell) => app.path('userData') === userDataFolder([])

/** The desktop opens `orvane:` addresses with this program. */
export function installScheme({ shell, logger, afterStart }: DesktopContext): void {
  const { claimScheme } = shell
  if (!claimScheme || !opensLinks(shell)) return
  const program = { ...launchCommand(), icon: join(pagesFolder, 'icon.svg') }
  void afterStart
    .then(() => claimScheme(appLinkScheme, program))
    .catch((err: unknown) => logger.warn('the desktop does not open links with this program', { err }))
}

/** The link by which the desktop leads to something of this very instance, or of a machine that is saved in it. */
export function linkOf(shell: Shell, { taskId, sessionId }: ShownTarget, machine = localMachine): string | undefined {
  if (!opensLinks(shell)) return undefined
  const host = machine === localMachine ? undefined : machine
  if (sessionId !== undefined) return entityLink('session', sessionId, host)
  return taskId === undefined ? undefined : entityLink('task', taskId, host)
}
