import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { isInstanceRunning, sendToInstance } from '#platform/single-instance.ts'
import { launchCommand } from '#platform/updater/release.ts'
import { profileDataFolder } from './profile-folders.ts'
import type { ProfileCoordinator } from './profiles.ts'
import { buildLauncherArgs } from './launcher-command.ts'
import { isWindowListWritten, removeWindowList } from './window-list.ts'

/** Opens no window until somebody asks for one. */
export const backgroundSwitch = '--background'
/** All windows of the last run come back, whatever the settings say. */
export const resumeSwitch = '--resume'

const startLimitMs = 30_000
/** A profile may ask its person whether to quit. */
const quitLimitMs = 60_000
/** Its back end has that long from its last word to its end. */
const endLimitMs = 5_000
const pollMs = 50

/** Polls until the check holds; false when the time is over first. */
export async function pollUntil(check: () => boolean, limitMs: number): Promise<boolean> {
  for (const giveUpAt = performance.now() + limitMs; !check(); await wait(pollMs)) {
    if (performance.now() > giveUpAt) return false
  }
  return true
}

/** Starts Orvane on a data folder, in a process that outlives this one. */
export function startInstance(dataFolder: string, args: readonly string[]): { hasFailed: () => boolean } {
  const { path, args: base } = launchCommand()
  let hasFailed = false
  const child = spawn(path, [...base, `--user-data-dir=${dataFolder}`, ...args], {
    // The folder that this instance was started in may go.
    cwd: homedir(),
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  })
  child.once('error', () => (hasFailed = true))
  child.once('exit', (code) => (hasFailed = code !== 0))
  child.unref()
  return { hasFailed: () => hasFailed }
}

/** Hands arguments to the instance of a data folder, and starts one where none runs. */
export async function reachInstance(dataFolder: string, args: readonly string[]): Promise<void> {
  const isTaken = isInstanceRunning(dataFolder) && (await sendToInstance(dataFolder, args))
  if (!isTaken) startInstance(dataFolder, args)
}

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
