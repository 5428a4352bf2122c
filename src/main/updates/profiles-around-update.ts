import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isInstanceRunning } from '#platform/single-instance.ts'
import { startInstance } from '../profiles/instances.ts'
import { backgroundSwitch } from '../start/switches.ts'
import { profileDataFolder } from '../profiles/profile-folders.ts'
import type { Profiles } from '../profiles/profiles.ts'
import { readProfilesState } from '../profiles/state/profiles-state.ts'
import type { QuitMode } from '../quit/quitting.ts'

const watchMs = 15_000

/** What becomes of the other profiles of this computer when this program ends and starts. */
export interface ProfileUpdateHooks {
  /** Answers those that still run. Profiles that an update ends are remembered, and start again after it. */
  quitRunningProfiles: (ids: readonly string[], mode: QuitMode) => Promise<string[]>
  runningProfiles: () => readonly string[]
  namesOf: (ids: readonly string[]) => string[]
  runningOtherProfileNames: () => string[]
  relaunchProfilesAfterUpdate: () => Promise<void>
  /** Sees to it that the default profile's instance runs: it starts and ends the others. */
  startCoordinatorWatch: () => void
  stopCoordinatorWatch: () => void
}

export function createProfileUpdateHooks({
  profiles,
  log,
}: {
  profiles: Profiles
  log: ScopedLogger
}): ProfileUpdateHooks {
  const { coordinator, current, root } = profiles
  let watch: NodeJS.Timeout | undefined

  const forget = (ids: readonly string[]) =>
    profiles.update((state) => ({
      ...state,
      relaunchAfterUpdate: state.relaunchAfterUpdate.filter((id) => !ids.includes(id)),
    }))
  const runningProfiles = () => {
    if (!coordinator) return []
    profiles.refresh()
    return profiles.snapshot().running.filter((id) => id !== current)
  }

  const namesOf = (ids: readonly string[]) => {
    const { entries } = profiles.snapshot()
    return ids.map((id) => entries.find((entry) => entry.id === id)?.name ?? id)
  }

  return {
    runningProfiles,
    namesOf,
    runningOtherProfileNames: () => namesOf(runningProfiles()),
    async quitRunningProfiles(ids, mode) {
      if (!coordinator || ids.length === 0) return []
      // Noted first: this program may end at any moment from here on, and they would stay closed.
      if (mode === 'update') {
        await profiles.update((state) => ({
          ...state,
          relaunchAfterUpdate: [...new Set([...state.relaunchAfterUpdate, ...ids])],
        }))
      }
      const left = await coordinator.quit(ids, mode)
      if (mode === 'update' && left.length > 0) await forget(left)
      return left
    },
    async relaunchProfilesAfterUpdate() {
      if (!coordinator) return
      try {
        for (const id of readProfilesState(root).relaunchAfterUpdate) {
          const isOpen = await coordinator.open(id, { resume: true })
          if (!isOpen) log.warn('a profile that an update quit did not start again', { id })
          await forget([id])
        }
      } catch (err) {
        log.warn('unable to start the profiles an update quit', { err })
      }
    },
    startCoordinatorWatch() {
      if (coordinator) return
      const dataFolder = profileDataFolder(root, null)
      watch ??= setInterval(() => {
        if (isInstanceRunning(dataFolder)) return
        log.info('default profile is not running; starting it in the background')
        try {
          startInstance(dataFolder, [backgroundSwitch])
        } catch (err) {
          log.warn('unable to start the default profile', { err })
        }
      }, watchMs).unref()
    },
    stopCoordinatorWatch: () => clearInterval(watch),
  }
}

/** Runs when the default profile's instance quits. */
export async function quitOtherProfilesOnQuit({
  running,
  quit,
  installOnQuit,
  log,
}: {
  running: readonly string[]
  quit: (ids: readonly string[], mode: QuitMode) => Promise<string[]>
  /** Set where an update takes this program's place at its end. */
  installOnQuit: { disarm(): void } | null
  log: ScopedLogger
}): Promise<void> {
  if (running.length === 0) return
  const ids = await quit(running, installOnQuit ? 'update' : 'self')
  if (ids.length === 0) return
  if (!installOnQuit) {
    log.info('profiles kept running after declining to quit', { ids })
    return
  }
  installOnQuit.disarm()
  log.warn('profiles still running; the update will not install on this quit', { ids })
}
