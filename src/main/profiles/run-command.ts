import type { DesktopContext } from '../desktop-context.ts'
import { endAtOnce } from './coordinator.ts'
import type { HostProfileService } from './hosts/host-profiles.ts'
import type { LauncherCommand } from './launcher-command.ts'
import type { ProfileService } from './profile-service.ts'

export type CommandRunner = (command: LauncherCommand | null) => Promise<void>

/**
 * Does what another start asks of this instance. Settles when that is done; for a quit it only does when the person has
 * decided to stay. Without a command the person wants to see a window.
 */
export function createCommandRunner(
  {
    shell,
    windows,
    quitting,
    profiles,
    showLauncher,
    openLink,
  }: Pick<DesktopContext, 'shell' | 'windows' | 'quitting' | 'profiles' | 'showLauncher' | 'openLink'>,
  { service, hosts }: { service: ProfileService; hosts: HostProfileService },
): CommandRunner {
  const { current, coordinator } = profiles

  return async (command) => {
    switch (command?.kind) {
      case undefined:
        windows.showMain()
        return
      case 'quit':
        if (!command.isAgreed) await quitting.quit({ mode: command.mode })
        // Who has opened a window since then goes on.
        else if (shell.windows().length === 0) await quitting.exit({ mode: command.mode })
        return
      case 'end':
        return endAtOnce({ shell, profiles })
      case 'open-launcher':
        showLauncher()
        return
      case 'focus-window': {
        const window = shell.windows().find(({ id }) => id === command.windowId)
        if (window) windows.bringToFront(window)
        else windows.showMain()
        return
      }
      case 'new-window':
        windows.open()
        return
      case 'delete':
        return service.delete(command.profileId, command)
      case 'use-host-profile':
        return hosts.switchServer(command.profileId, command.serverId)
      case 'open': {
        const { profileId, url, routed } = command
        if (url === undefined) return service.open(profileId)
        const isElsewhere = profileId !== null && profileId !== current && !routed
        if (!isElsewhere || !coordinator) return openLink(url)
        if (!(await coordinator.open(profileId, { url }))) throw new Error('Unable to open the profile')
      }
    }
  }
}
