import { createHash } from 'node:crypto'
import type {
  HostProfiles,
  OfferableHostProfile,
  ProfileRecord,
  ProfilesSnapshot,
} from '#contract/desktop-channels/profiles.ts'
import { serverKey } from '#common/records/host-target.ts'
import { isNameTaken } from '../profile-names.ts'
import { profileDataFolder } from '../profile-folders.ts'
import type { HostProfileRecord, ProfilesState, ServerProfileRecord } from './profiles-state.ts'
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

/** What a machine tells of a profile, which may have been renamed there. */
export interface SeenProfile {
  localId: string
  record: ServerProfileRecord | null
}

/** The profile as it has to be stored now; null when nothing changes. `nameKept`: another one here has the new name. */
export function mergeHostProfileRecord(
  state: ProfilesState,
  seen: SeenProfile | null,
  defaultName: string,
): { entry: ProfileRecord | null; nameKept: boolean } {
  const entry = state.profiles.find(({ id }) => id === seen?.localId)
  const record = seen?.record
  if (!entry || !record || record.updatedAt <= (entry.updatedAt ?? entry.createdAt)) {
    return { entry: null, nameKept: false }
  }
  const { color, updatedAt } = record
  const name = record.name.trim()
  if (isNameTaken(state, name, entry.id, defaultName)) {
    return { entry: color === entry.color ? null : { ...entry, color }, nameKept: true }
  }
  return { entry: { ...entry, name, color, updatedAt }, nameKept: false }
}
