import { existsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isProfileId } from '#common/settings/profile-id.ts'
import { stateFileName } from './state/profiles-state.ts'

/** Where the data of profiles lies: that of all others is in a folder inside that of the default one. */
export interface ProfileFolders {
  /** Holds the shared state too. */
  root: string
  /** The profile whose data folder was asked about; null for the default one. */
  current: string | null
}

const rootName = 'profiles'

/** Reads from a data folder's place whose it is. */
export function locateProfile(dataDir: string): ProfileFolders {
  const folder = resolve(dataDir)
  const [id, root] = [basename(folder), dirname(folder)]
  // Without the state file it is a folder of the person's own that is called so by chance.
  const isProfile = basename(root) === rootName && isProfileId(id) && existsSync(join(root, stateFileName))
  return isProfile ? { root, current: id } : { root: join(folder, rootName), current: null }
}

/** Null is the default profile. */
export const profileDataFolder = (root: string, id: string | null): string =>
  id === null ? dirname(root) : join(root, id)

/** Exists from the profile's creation on, so that others can watch what its instance tells of itself. */
export const windowListFolder = (dataFolder: string): string => join(dataFolder, 'shown')
