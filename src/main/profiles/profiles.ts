import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import type { QuitMode } from '../quit/quitting.ts'
import type { ProfilesState } from './state/profiles-state.ts'

/** The profiles of this computer, seen from this instance, which is that of one of them. */
export interface Profiles {
  /** Holds the state file and the data folders of all profiles but the default one. */
  readonly root: string
  /** The default profile's instance has the tray, the badge, the global key, the scheme and the updater. */
  readonly isDefaultProfile: boolean
  /** The id of this instance's profile; null for the default one. */
  readonly current: string | null
  snapshot(): ProfilesSnapshot
  /** Hears of changes by any instance, and of instances that start and end. */
  onChanged(listener: (snapshot: ProfilesSnapshot) => void): () => void
  /** Changes the state file under its lock. The function may run again when the lock was lost. */
  update(mutate: (state: ProfilesState) => ProfilesState): Promise<ProfilesState>
  /** Only the default profile's instance starts and ends others. */
  readonly coordinator: ProfileCoordinator | null
}

export interface OpenProfileOptions {
  /** All its windows come back, as after an update. */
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
