import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { Events } from '#platform/events.ts'
import { isInstanceRunning } from '#platform/single-instance.ts'
import type { QuitMode } from '../quit/quitting.ts'
import { createProfileCoordinator } from './coordinator.ts'
import { locateProfile, profileDataFolder, windowListFolder } from './profile-folders.ts'
import { updateJsonFileLocked } from './state/locked-file.ts'
import { isStateDamaged, readProfilesState, type ProfilesState } from './state/profiles-state.ts'
import { createDirWatchSet, createProfilesTracker } from './state/tracker.ts'

/** The profiles of this computer, seen from this instance, which is that of one of them. */
export interface Profiles {
  /** Holds the state file and the data folders of all profiles but the default one. */
  readonly root: string
  /** The default profile's instance has the tray, the badge, the global key, the scheme and the updater. */
  readonly isDefaultProfile: boolean
  /** The id of this instance's profile; null for the default one. */
  readonly current: string | null
  snapshot(): ProfilesSnapshot
  /** Looks at once for changes that the watcher has yet to report. */
  refresh(): void
  /** Hears of changes by any instance, and of instances that start and end. */
  onChanged(listener: (snapshot: ProfilesSnapshot) => void): () => void
  /** Hears when the windows of any instance may have changed. Their lists are no part of the snapshot. */
  onWindowsChanged(listener: () => void): () => void
  /** Changes the state file under its lock, and the snapshot with it. `mutate` runs again when the lock was lost. */
  update(mutate: (state: ProfilesState) => ProfilesState): Promise<ProfilesState>
  /** Starts and ends other instances. Only the default profile's has it. */
  readonly coordinator: ProfileCoordinator | null
  dispose(): void
}

export interface OpenProfileOptions {
  /** Opens all windows of the last run, as after an update. */
  resume?: boolean
  /** A link for it to follow. */
  url?: string
}

export interface ProfileCoordinator {
  /** Starts a profile, or brings its window to the front. Answers whether it runs. */
  open(profileId: string, options?: OpenProfileOptions): Promise<boolean>
  /** Asks profiles to quit, and answers those that still run: their person declined, or didn't answer in time. */
  quit(profileIds: readonly string[], mode: QuitMode): Promise<string[]>
}

/** No watcher hears of an instance that was killed. */
const lifeCheckMs = 5_000

/** Reads nothing until somebody asks: most people have one profile, and wait for its window. */
export function createProfiles({ dataDir, logger }: { dataDir: string; logger: ScopedLogger }): Profiles {
  const { root, current } = locateProfile(dataDir)
  const events = new Events<{ changed: [snapshot: ProfilesSnapshot]; windows: [] }>()
  let tracker: ReturnType<typeof createProfilesTracker> | undefined
  let lifeCheck: NodeJS.Timeout | undefined

  const track = () => (tracker ??= startTracking())
  const startTracking = () => {
    if (isStateDamaged(root)) logger.warn('some profiles of this computer cannot be read', { root })
    return createProfilesTracker({
      root,
      current,
      isRunning: isInstanceRunning,
      watch: watchProfiles,
      onChange(snapshot) {
        followLives(snapshot)
        events.emit('changed', snapshot)
      },
    })
  }
  const watchProfiles = (_root: string, onChange: () => void) => {
    const dirs = () => {
      const ids = [null, ...readProfilesState(root).profiles.map(({ id }) => id)]
      return [root, ...ids.map((id) => windowListFolder(profileDataFolder(root, id)))]
    }
    const watches = createDirWatchSet({
      dirs,
      onChange() {
        watches.sync()
        onChange()
        events.emit('windows')
      },
    })
    return () => watches.dispose()
  }
  const followLives = ({ running }: ProfilesSnapshot) => {
    const isNeeded = running.some((id) => id !== current)
    if (isNeeded === (lifeCheck !== undefined)) return
    clearInterval(lifeCheck)
    lifeCheck = isNeeded ? setInterval(() => track().refresh(), lifeCheckMs).unref() : undefined
  }

  return {
    root,
    isDefaultProfile: current === null,
    current,
    snapshot() {
      const snapshot = track().get()
      followLives(snapshot)
      return snapshot
    },
    refresh: () => track().refresh(),
    onChanged: (listener) => events.on('changed', listener),
    onWindowsChanged: (listener) => events.on('windows', listener),
    async update(mutate) {
      const state = await updateJsonFileLocked(root, mutate, {
        onSetAside: (copy) => logger.warn('profiles that could not be read were kept in a copy', { copy }),
      })
      track().refresh()
      return state
    },
    coordinator: current === null ? createProfileCoordinator({ root }) : null,
    dispose() {
      clearInterval(lifeCheck)
      tracker?.dispose()
    },
  }
}
