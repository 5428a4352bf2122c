import { join } from 'node:path'
import { appLinkScheme } from '#common/links/link-route.ts'
import { userDataFolder } from '#platform/folders.ts'
import { launchCommand } from '#platform/updater/release.ts'
import { pagesFolder } from '#server/built-files.ts'
import type { DesktopContext } from '../desktop-context.ts'

/** The desktop opens `orvane:` addresses with this program. One that was started on a folder of its own is only a guest. */
export function installScheme({ shell, logger, afterStart }: DesktopContext): void {
  const { claimScheme } = shell
  if (!claimScheme || shell.app.path('userData') !== userDataFolder([])) return
  const program = { ...launchCommand(), icon: join(pagesFolder, 'icon.svg') }
  void afterStart
    .then(() => claimScheme(appLinkScheme, program))
    .catch((err: unknown) => logger.warn('the desktop does not open links with this program', { err }))
}
