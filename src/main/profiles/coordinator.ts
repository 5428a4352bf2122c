import { isInstanceRunning, sendToInstance } from '#platform/single-instance.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { pollUntil, startInstance } from './instances.ts'
import { resumeSwitch } from '../start/switches.ts'
import { buildLauncherArgs } from './launcher-command.ts'
import { profileDataFolder } from './profile-folders.ts'
import type { ProfileCoordinator } from './profiles.ts'
import { readProfilesState } from './state/profiles-state.ts'
import { isWindowListWritten, removeWindowList } from './window-list.ts'

const startLimitMs = 30_000
/** A profile may ask its person whether to quit. */
const quitLimitMs = 60_000
/** How long a profile's back end may take from its last word to its end. */
const endLimitMs = 5_000

/** Starts and ends the instances of all profiles but the default one. */
export function createProfileCoordinator({ root }: { root: string }): ProfileCoordinator {
  const quit = async (profileId: string, args: readonly string[]) => {
    const dataFolder = profileDataFolder(root, profileId)
    const isOver = () => !isInstanceRunning(dataFolder)
    const giveUp = AbortSignal.timeout(quitLimitMs)
    while (!isOver() && !giveUp.aborted) {
      // Whoever answers has decided to stay; the others end over the question, or can't be asked yet.
      if (await sendToInstance(dataFolder, args, { outcome: giveUp })) return false
      await pollUntil(isOver, endLimitMs)
    }
    return isOver()
  }

  return {
    async open(profileId, { resume = false, url } = {}) {
      // An instance would make itself at home in the folder of a profile that is gone.
      if (!readProfilesState(root).profiles.some(({ id }) => id === profileId)) return false
      const dataFolder = profileDataFolder(root, profileId)
      const isRunning = () => isInstanceRunning(dataFolder)
      const link = url === undefined ? [] : buildLauncherArgs({ kind: 'open', profileId, url, routed: true }, profileId)
      const args = [...(resume ? [resumeSwitch] : []), ...link]
      if (isRunning() && (await sendToInstance(dataFolder, args))) return true
      // A crash may have left one, and its appearance says that the new instance has opened its data.
      removeWindowList(dataFolder)
      const { hasFailed } = startInstance(dataFolder, args)
      const isUp = () => isWindowListWritten(dataFolder) && isRunning()
      await pollUntil(() => isUp() || hasFailed(), startLimitMs)
      return isUp()
    },
    async quit(profileIds, mode) {
      const args = buildLauncherArgs({ kind: 'quit', mode }, null)
      const ended = await Promise.all(profileIds.map(async (id) => ({ id, isOver: await quit(id, args) })))
      return ended.filter(({ isOver }) => !isOver).map(({ id }) => id)
    },
  }
}

/** Ends this instance without a question. Other profiles would start the default one again, so it takes them along. */
export async function endAtOnce({ shell, profiles }: Pick<DesktopContext, 'shell' | 'profiles'>): Promise<never> {
  const { root, isDefaultProfile } = profiles
  const args = buildLauncherArgs({ kind: 'end' }, null)
  const others = isDefaultProfile ? readProfilesState(root).profiles.map(({ id }) => profileDataFolder(root, id)) : []
  await Promise.all(others.filter(isInstanceRunning).map((folder) => sendToInstance(folder, args)))
  return shell.app.exit()
}
