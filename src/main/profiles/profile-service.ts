/*
 * Carries out what pages ask about profiles, in one of two ways depending on the instance it runs
 * in. Where `profiles.coordinator` exists, which is in the default profile's instance, opening and
 * deleting are done directly. Elsewhere they go out as a command through `sendToCoordinator`, and
 * success is judged by polling for the effect. Renames and reorders need no such detour, because
 * any instance may change the state file through `profiles.update`; their checks sit inside its
 * callback and so judge the very state being replaced.
 */
import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { NewProfile, ProfileLook, ProfileRecord, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { isInstanceRunning } from '#platform/single-instance.ts'
import { createProfile } from './create-profile.ts'
import { deleteProfile } from './delete-profile.ts'
import { pollUntil } from './instances.ts'
import type { HostServers } from './hosts/host-servers.ts'
import type { LauncherCommand } from './launcher-command.ts'
import {
  ProfileDeleteUnconfirmedError,
  ProfileNameTakenError,
  ProfileNotFoundError,
  ProfileStillRunningError,
} from './profile-errors.ts'
import { profileDataFolder } from './profile-folders.ts'
import { isNameTaken } from './profile-names.ts'
import { requireProfileId } from './profile-requests.ts'
import type { Profiles } from './profiles.ts'
import { readProfilesState } from './state/profiles-state.ts'

/** What pages ask of the profiles of this computer. A profile id of null is the default one. */
export interface ProfileService {
  state(): ProfilesSnapshot
  open(profileId: string | null): Promise<void>
  create(profile: NewProfile): Promise<ProfileRecord>
  update(profileId: string | null, patch: Partial<ProfileLook>): Promise<void>
  /**
   * Takes no null, because the default profile is kept apart from the ordered list.
   */
  reorder(profileId: string, anchor: OrderAnchor): Promise<void>
  delete(profileId: string | null, options?: { deleteFolders?: boolean }): Promise<void>
}

/**
 * Passed on whole to `createProfile` and `deleteProfile`, so it also carries members that the
 * service itself doesn't touch.
 */
export interface ServiceOptions {
  profiles: Profiles
  /** Brings this instance's own window to the front. */
  showMain: () => unknown
  /** Hands a command to the default profile's instance, which is started if need be. */
  sendToCoordinator: (command: LauncherCommand) => Promise<void>
  /** Keeps this instance until that is done. */
  finishFirst: <Result>(work: Promise<Result>) => Promise<Result>
  /** Ends the session of the maker's command-line tool that belongs to a profile. */
  signOutQm: (profileId: string) => Promise<void>
  trash: Trash
  /** The servers of profiles on other machines. */
  servers: HostServers
  /** How the default profile is called until the person names it. */
  defaultName: () => string
  home: string
  version: string
  now: () => number
  logger: ScopedLogger
}

/**
 * Running out of time ends the waiting, not the command: another instance may still carry it out
 * afterwards.
 */
const limits = { open: 30_000, delete: 80_000 }

export function createProfileService(options: ServiceOptions): ProfileService {
  const { profiles, showMain, sendToCoordinator, finishFirst, defaultName, now, logger } = options
  const { root, current, coordinator } = profiles
  const isRunning = (profileId: string) => isInstanceRunning(profileDataFolder(root, profileId))
  // Goes to the state file on each call instead of the snapshot, so that polling notices what
  // another instance has written.
  const isListed = (profileId: string) => readProfilesState(root).profiles.some(({ id }) => id === profileId)
  const requireListed = (profileId: string) => {
    if (!isListed(profileId)) throw new ProfileNotFoundError(profileId)
  }
  const noteUse = (profileId: string) =>
    profiles.update((state) => ({
      ...state,
      profiles: state.profiles.map((each) => (each.id === profileId ? { ...each, lastUsedAt: now() } : each)),
    }))

  return {
    state: () => profiles.snapshot(),

    async open(profileId) {
      // Also catches null in the default profile's instance, so null only gets further in the
      // instances of other profiles.
      if (profileId === current) return void showMain()
      if (profileId !== null) {
        requireListed(profileId)
        await noteUse(profileId)
      }
      if (coordinator && profileId !== null) {
        if (!(await coordinator.open(profileId))) throw new Error('Unable to open the profile')
      } else {
        await sendToCoordinator({ kind: 'open', profileId })
        // The command being handed over doesn't prove that the profile runs, so its data folder is
        // watched for a live instance.
        const isUp = () => isInstanceRunning(profileDataFolder(root, profileId))
        if (!(await pollUntil(isUp, limits.open))) {
          throw new Error('Unable to open the profile: it did not start in time')
        }
      }
      profiles.refresh()
    },

    create: (profile) => createProfile(profile, options),

    async update(profileId, patch) {
      await profiles.update((state) => {
        // Checked under the lock: two instances that want the same name at once can't both find it
        // free.
        if (patch.name !== undefined && isNameTaken(state, patch.name, profileId, defaultName())) {
          throw new ProfileNameTakenError()
        }
        if (profileId === null) return { ...state, defaultProfile: { ...state.defaultProfile, ...patch } }
        const entry = state.profiles.find(({ id }) => id === profileId)
        if (!entry) throw new ProfileNotFoundError(profileId)
        const next = { ...entry, ...patch }
        // Saving an unchanged name and color keeps the old `updatedAt`.
        const isChanged = next.name !== entry.name || next.color !== entry.color
        const stamped = isChanged ? { ...next, updatedAt: now() } : next
        return { ...state, profiles: state.profiles.map((each) => (each === entry ? stamped : each)) }
      })
    },

    async reorder(profileId, anchor) {
      const anchorId = 'after' in anchor ? anchor.after : anchor.before
      await profiles.update((state) => {
        const moved = state.profiles.find(({ id }) => id === profileId)
        if (!moved) throw new ProfileNotFoundError(profileId)
        // The moved profile is taken out before the anchor is looked up, so the index fits the
        // shortened list. With a, b, c, moving a after c leaves b, c; c is at 1, a goes in at 2,
        // giving b, c, a. A profile anchored to itself is reported as not found.
        const others = state.profiles.filter((each) => each !== moved)
        const at = others.findIndex(({ id }) => id === anchorId)
        if (at < 0) throw new ProfileNotFoundError(anchorId)
        return { ...state, profiles: others.toSpliced('after' in anchor ? at + 1 : at, 0, moved) }
      })
    },

    async delete(profileId, { deleteFolders = false } = {}) {
      if (profileId === null) throw new Error('The default profile cannot be deleted')
      requireProfileId(profileId)
      if (coordinator) return finishFirst(deleteProfile(profileId, deleteFolders, coordinator, options))
      // Must come before the polling, which would take an id that was never listed for a finished
      // deletion.
      requireListed(profileId)
      // The answer may come after this very profile has ended.
      sendToCoordinator({ kind: 'delete', profileId, deleteFolders }).catch((err: unknown) =>
        logger.warn('the default profile could not be reached', { err }),
      )
      if (await pollUntil(() => !isListed(profileId), limits.delete)) return profiles.refresh()
      // Still listed when time is up: a running instance explains why, otherwise the outcome is
      // simply unknown.
      throw isRunning(profileId)
        ? new ProfileStillRunningError(profileId)
        : new ProfileDeleteUnconfirmedError(profileId)
    },
  }
}
