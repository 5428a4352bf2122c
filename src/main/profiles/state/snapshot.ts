import { createHash } from 'node:crypto'
import type {
  HostProfiles,
  OfferableHostProfile,
  ProfileRecord,
  ProfilesSnapshot,
} from '#contract/desktop-channels/profiles.ts'
import { serverKey } from '#common/remote/connection-config.ts'
import { profileDataFolder } from '../profile-folders.ts'
import type { HostProfileRecord, ProfilesState } from './profiles-state.ts'
import { serverIdOfFolder } from '../hosts/server-folders.ts'

/** `isRunning` tells whether an instance uses a data folder. */
export function buildProfilesSnapshot(
  state: ProfilesState,
  root: string,
  current: string | null,
  isRunning: (dataFolder: string) => boolean,
): ProfilesSnapshot {
  const { defaultProfile, profiles } = state
  return {
    current,
    defaultProfile,
    entries: profiles,
    running: profiles.map(({ id }) => id).filter((id) => isRunning(profileDataFolder(root, id))),
    serverCleanups: state.serverCleanups.map(({ id, machine }) => ({ id, machine })),
    hostProfiles: state.hostProfiles.map((host): HostProfiles => ({
      id: hostIdOf(host),
      machine: host.machine,
      seenAt: host.seenAt,
      profiles: listOfferableHostProfiles(state, host),
    })),
  }
}

/** Names a machine without telling where it is. */
export const hostIdOf = ({ key }: Pick<HostProfileRecord, 'key'>): string =>
  createHash('sha256').update(key).digest('hex').slice(0, 16)

/** The server on other machines that a profile uses. */
export const serverOf = ({ id, serverId = id }: Pick<ProfileRecord, 'id' | 'serverId'>): string => serverId

/** The profiles on a machine that no profile here uses, and that are not about to be removed. */
export function listOfferableHostProfiles(
  { profiles, serverCleanups }: ProfilesState,
  { key, profiles: onHost }: HostProfileRecord,
): OfferableHostProfile[] {
  const removed = serverCleanups.filter(({ target }) => serverKey(target) === key)
  const taken = new Set([...profiles.map(serverOf), ...removed.map((each) => serverIdOfFolder(each.remoteDirName))])
  return onHost
    .filter(({ id }) => !taken.has(id))
    .map(({ id, record }) => ({
      id,
      name: record?.name ?? null,
      color: record?.color ?? null,
      lastConnectedAt: record?.lastConnectedAt ?? null,
      serverAccountEmail: record?.account?.email ?? null,
    }))
}
