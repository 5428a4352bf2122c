/*
 * Turns clicks in the tray's menu into calls on the windows, the quitting and the profile
 * coordinator, and collects the profiles that the menu lists. What concerns a window of a named
 * profile is sent as launcher arguments to the instance that uses that profile's data folder. A
 * menu click awaits nothing, so work that fails later ends in the log.
 */
import type { DesktopContext } from '../desktop-context.ts'
import { reachInstance } from '../profiles/instances.ts'
import { buildLauncherArgs, type LauncherCommand } from '../profiles/launcher-command.ts'
import { profileDataFolder } from '../profiles/profile-folders.ts'
import { listProfilesForTray, readWindowList, type TrayProfile } from '../profiles/window-list.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { TrayActions } from './tray-menu.ts'

type ProfileContext = Pick<DesktopContext, 'profiles' | 'translate' | 'logger'>

/** What the tray's menu does with the windows, tasks and profiles of this computer. */
export function createTrayActions(desktop: ProfileContext & Pick<DesktopContext, 'windows' | 'quitting'>): TrayActions {
  const { windows, quitting, profiles, logger } = desktop
  const { coordinator } = profiles
  // Without a coordinator there may be no promise at all; then nothing runs and nothing is logged.
  const attempt = (what: string, work: Promise<unknown> | undefined) =>
    void work?.catch((err: unknown) => logger.warn('the tray menu could not do what was asked', { what, err }))

  // Makes an error of a falsy answer, so that `attempt` has something to log. A missing
  // coordinator ends here too, as `undefined`.
  const openProfile = async (profileId: string) => {
    if (!(await coordinator?.open(profileId))) throw new Error(`The profile ${profileId} did not start`)
  }

  // `offersEndSessions` is asked while this object is built, not at the click, so a changed answer
  // shows in newly created actions.
  return {
    open: () => void windows.showMain(),
    newWindow: () => void windows.open(),
    openNeedsYou({ machine, taskId, sessionId, terminalId }) {
      // Spreading `false`, null or an empty string adds no key, so the target holds just the ids
      // that the row has.
      const target = {
        ...(taskId !== null && { taskId }),
        ...(sessionId && { sessionId }),
        ...(terminalId && { terminalId }),
      }
      // A row can outlive what it points to. When neither way yields a window, the main window
      // opens, so that the click still has an effect.
      const window = machine === localMachine ? windows.showTarget(target) : windows.targets.reveal(target, machine)
      if (!window) windows.showMain()
    },
    quit: () => attempt('quit', quitting.quit()),
    quitAndEndSessions: quitting.offersEndSessions()
      ? () => attempt('quit and end sessions', quitting.quit({ endSessions: true }))
      : null,
    openProfile: (profileId) => attempt('open a profile', openProfile(profileId)),
    newProfileWindow: (profileId) => attempt('open a window', ask(desktop, profileId, { kind: 'new-window' })),
    quitProfile: (profileId) => attempt('quit a profile', coordinator?.quit([profileId], 'self')),
  }
}

const ask = ({ profiles }: ProfileContext, profileId: string, command: LauncherCommand) =>
  reachInstance(profileDataFolder(profiles.root, profileId), buildLauncherArgs(command, profileId))

/** Nobody else has one where there is only the default profile. */
export function listTrayProfiles(desktop: ProfileContext): TrayProfile[] {
  const { profiles, translate, logger } = desktop
  const { root } = profiles
  const state = profiles.snapshot()
  const running = new Set(state.running)
  // The `null` of the default profile comes first. It gives `reduce` a first element when no other
  // profile runs, and it wins a tie, because a later one must have a greater `focusedAt`.
  const lastFocused = [null, ...state.running]
    .map((id) => ({ id, at: readWindowList(profileDataFolder(root, id)).focusedAt }))
    .reduce((last, each) => (each.at > last.at ? each : last))
  return listProfilesForTray({
    state,
    running,
    root,
    lastFocusedProfile: lastFocused.id,
    focusWindow: (profileId, windowId) =>
      void ask(desktop, profileId, { kind: 'focus-window', windowId }).catch((err: unknown) =>
        logger.warn('a window of another profile could not be shown', { err }),
      ),
    defaultName: () => translate()('profiles.defaultName'),
  })
}
