/*
 * Lets profiles of this computer use servers that belong to profiles on other machines, and
 * removes such servers. Requests are checked against a fresh reading of the state, and a switch is
 * checked again inside the update that writes it. Only an instance with a coordinator can end and
 * reopen other profiles, so the rest send it a message and watch the state for the result. New
 * profiles come from `createProfile`, with a connection and perhaps a sign-in put in place before
 * they are recorded. For removals the state changes only after the machine's answer.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, copyFile, mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { listWorkingSessions } from '#common/remote/cleanup-report.ts'
import { serverKey, type ConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostTarget } from '#common/remote/host-target.ts'
import type { HostChoice, HostRemoval, LocalAccount, TakenSignIn } from '#contract/desktop-channels/profiles.ts'
import { storedTokenFileName } from '#backend/account/stored-token.ts'
import { parseWhoami, whoamiCacheKey } from '#backend/server/accounts/active-organisation.ts'
import { secretsKeyFileName } from '#platform/secrets.ts'
import { createProfile } from '../create-profile.ts'
import { pollUntil } from '../instances.ts'
import { databaseOf, readProfileDatabase, readProfileSetting } from '../profile-data.ts'
import { ProfileNotFoundError, ProfileStillRunningError } from '../profile-errors.ts'
import { profileDataFolder } from '../profile-folders.ts'
import { isNameTaken } from '../profile-names.ts'
import type { ProfileService, ServiceOptions } from '../profile-service.ts'
import { readProfilesState, type HostProfileRecord, type ProfilesState } from '../state/profiles-state.ts'
import { hostIdOf, listOfferableHostProfiles, serverOf } from '../state/snapshot.ts'
import { finishCleanup, forgetServer } from './pending-removals.ts'
import { removeProfileServer, type RemovalMode } from './remove-servers.ts'
import { remoteDirNameForServer } from './server-folders.ts'

/** Profiles whose servers run on other machines. */
export interface HostProfileService {
  /** The profiles on a machine that this instance's profile may use, as long as it uses none there. */
  hostChoice(connectionId: string | null): HostChoice | null
  /**
   * Resolves once the state shows the new server, and rejects for the default profile, which has
   * no entry that could name one.
   */
  useHostProfile(profileId: string | null, hostId: string, serverId: string): Promise<void>
  /** The default profile's side of that: the profile ends, and comes back with the other server. */
  switchServer(profileId: string, serverId: string): Promise<void>
  /** Gives a profile of another machine one here, and opens it there. */
  openHostProfile(hostId: string, serverId: string, signIn?: TakenSignIn): Promise<void>
  /**
   * One entry for each account, however many profiles are signed in with it.
   */
  localAccounts(hostId: string, serverId: string): LocalAccount[]
  /**
   * A server in use is an answer and not an error, so that the caller can ask the person and come
   * back with `force`.
   */
  removeFromHost(hostId: string, serverId: string, options?: { force?: boolean }): Promise<HostRemoval>
  retryServerCleanup(id: string): Promise<void>
  /**
   * Drops only the note of it. The server's folder stays on its machine.
   */
  forgetServerCleanup(id: string): Promise<void>
}

/**
 * Bounds the wait of an instance that asked for a switch, which includes the time its profile
 * needs to end.
 */
const switchLimitMs = 45_000

export function createHostProfileService(
  options: ServiceOptions,
  { open }: Pick<ProfileService, 'open'>,
): HostProfileService {
  const { profiles, sendToCoordinator, finishFirst, defaultName, home, servers, logger } = options
  const { root, current, coordinator } = profiles
  const readState = () => readProfilesState(root)
  // Refreshes first, since the snapshot may be older than the last start or end of a profile.
  const isRunning = (profileId: string) => {
    profiles.refresh()
    return profiles.snapshot().running.includes(profileId)
  }

  const requireProfile = (state: ProfilesState, profileId: string) => {
    const profile = state.profiles.find(({ id }) => id === profileId)
    if (!profile) throw new ProfileNotFoundError(profileId)
    return profile
  }
  // Without a `hostId` the first machine that lists the server is taken. The message to the
  // coordinator carries no machine, so `switchServer` relies on this.
  const requireHost = (state: ProfilesState, serverId: string, hostId?: string) => {
    const host = state.hostProfiles.find(
      (each) => (hostId === undefined || hostIdOf(each) === hostId) && each.profiles.some(({ id }) => id === serverId),
    )
    if (!host) throw new Error('No machine lists that profile')
    return host
  }
  // The server that a profile already uses is not offered any more, but choosing it again must not
  // fail, so it is let through first.
  const requireFree = (state: ProfilesState, host: HostProfileRecord, profileId: string, serverId: string) => {
    const isOwn = serverOf(requireProfile(state, profileId)) === serverId
    if (isOwn || listOfferableHostProfiles(state, host).some(({ id }) => id === serverId)) return
    throw new Error('Another profile of this computer uses that one, or it is being removed')
  }
  const remove = (config: ConnectionConfig, dirName: string, mode: RemovalMode) =>
    removeProfileServer({ key: dirName, config, dirName, password: servers.passwordOf(config) }, mode, {
      ...servers,
      log: logger,
    })
  const dropCleanup = (cleanupId: string) =>
    profiles.update((state) => ({
      ...state,
      serverCleanups: state.serverCleanups.filter(({ id }) => id !== cleanupId),
    }))

  // Changes the record only while the profile is down, so that no running instance goes on with
  // the former server.
  async function switchServer(profileId: string, serverId: string): Promise<void> {
    if (!coordinator) throw new Error('Only the default profile switches others')
    const state = readState()
    requireProfile(state, profileId)
    requireFree(state, requireHost(state, serverId), profileId, serverId)
    // Has to be read before the quit, after which it would no longer tell whether to reopen.
    const wasRunning = isRunning(profileId)
    if ((await coordinator.quit([profileId], 'update')).length > 0) throw new ProfileStillRunningError(profileId)
    try {
      await profiles.update((latest) => {
        // Quitting takes time, in which another profile may have taken the server or its removal
        // may have begun.
        requireFree(latest, requireHost(latest, serverId), profileId, serverId)
        const profilesAfter = latest.profiles.map((each) => {
          if (each.id !== profileId) return each
          // The old `serverId` is left out in each case. A profile that goes back to its own
          // server gets no field at all: for `a`, choosing `far` stores `far`, and choosing `a`
          // stores nothing.
          const { serverId: _before, ...own } = each
          return serverId === profileId ? own : { ...own, serverId }
        })
        return { ...latest, profiles: profilesAfter }
      })
    } finally {
      // In `finally`, so that a profile that was ended for a switch comes back even when the
      // second check refuses it. A failed reopening is logged and does not undo the switch.
      if (wasRunning && !(await coordinator.open(profileId, { resume: true }))) {
        logger.warn('unable to reopen a profile after switching its server', { id: profileId })
      }
    }
  }

  const service: HostProfileService = {
    hostChoice(connectionId) {
      const state = readState()
      // For the default profile `current` matches no entry, so it gets no choice.
      const profile = state.profiles.find(({ id }) => id === current)
      const connection = connectionId === null ? undefined : servers.findConnection(connectionId)
      const key = connection && serverKey(connection)
      if (!profile || !key) return null
      const hosts = state.hostProfiles.filter((host) => host.key === key)
      // One use on this machine is enough to end the offer, even if it is under another record
      // with the same key.
      if (hosts.some((host) => host.profiles.some(({ id }) => id === serverOf(profile)))) return null
      // Several records can share a key, so the first one that still has something to offer wins.
      for (const host of hosts) {
        const offered = listOfferableHostProfiles(state, host)
        if (offered.length > 0) return { hostId: hostIdOf(host), machine: host.machine, profiles: offered }
      }
      return null
    },

    async useHostProfile(profileId, hostId, serverId) {
      if (profileId === null) throw new Error("The default profile cannot use another profile's server")
      const state = readState()
      requireProfile(state, profileId)
      requireFree(state, requireHost(state, serverId, hostId), profileId, serverId)
      // This instance can switch by itself, so no message and no polling are needed.
      if (coordinator) return service.switchServer(profileId, serverId)
      // The answer may come after this very profile has ended.
      sendToCoordinator({ kind: 'use-host-profile', profileId, serverId }).catch((err: unknown) =>
        logger.warn('the default profile could not be reached', { err }),
      )
      // The state is the proof of the switch, whether or not the message was answered.
      const isSwitched = () => {
        const profile = readState().profiles.find(({ id }) => id === profileId)
        return !!profile && serverOf(profile) === serverId
      }
      if (await pollUntil(isSwitched, switchLimitMs)) return
      // Tells a profile that did not end from a change that was not made in time.
      throw isRunning(profileId)
        ? new ProfileStillRunningError(profileId)
        : new Error('The default profile did not confirm the change')
    },

    // Between its end and its return, the profile keeps no other instance alive.
    switchServer: (profileId, serverId) => finishFirst(switchServer(profileId, serverId)),

    async openHostProfile(hostId, serverId, signIn) {
      const state = readState()
      const host = requireHost(state, serverId, hostId)
      const existing = state.profiles.find((profile) => serverOf(profile) === serverId)
      // A second profile for the same server would clash with the first, so that one is opened. A
      // sign-in passed along is ignored then.
      if (existing) return open(existing.id)
      if (!listOfferableHostProfiles(state, host).some(({ id }) => id === serverId)) {
        throw new Error('That profile is being removed from its machine')
      }
      // Null means the default profile, which has no entry to look for.
      if (signIn && signIn.profileId !== null) requireProfile(state, signIn.profileId)
      const signedInFolder = signIn && profileDataFolder(root, signIn.profileId)
      // Checked before anything is created, since the person may have signed out after the
      // accounts were listed.
      if (signedInFolder && !isSignedIn(signedInFolder, signIn.accountId))
        throw new Error('That account is not signed in any more. Choose another one.')
      // `requireHost` has matched this id, so an entry exists. Its record may still be null, and
      // then the machine's name and no colour are used.
      const { record } = host.profiles.find(({ id }) => id === serverId)!
      const name = chooseFreeName(state, record?.name ?? host.machine, host.machine, defaultName())
      const created = await createProfile({ name, color: record?.color ?? null, from: { kind: 'empty' } }, options, {
        serverId,
        // Runs before the profile is recorded, so a failed copy makes `createProfile` take the
        // whole folder away again.
        async connect(dataFolder) {
          if (signedInFolder) await copySignIn(signedInFolder, dataFolder)
          const connection = await buildHostConnection(host, { home, dataFolder })
          return { connections: [connection], reopenConnectionId: connection.id }
        },
      })
      await open(created.id)
    },

    localAccounts(hostId, serverId) {
      const state = readState()
      const { record } = requireHost(state, serverId, hostId).profiles.find(({ id }) => id === serverId)!
      // The default profile comes first, so it is the source of the sign-in whenever it shares an
      // account with others.
      const all = [{ id: null, name: state.defaultProfile.name ?? defaultName() }, ...state.profiles]
      const signedIn = all.flatMap(({ id, name }) => {
        const user = readAccount(profileDataFolder(root, id))
        return user ? [{ profileId: id, name, user }] : []
      })
      // The groups keep the order of the profiles and hold at least one member, which makes
      // `group[0]` present.
      return [...Map.groupBy(signedIn, ({ user }) => user.id)].map(([accountId, group]) => ({
        accountId,
        email: group[0]!.user.email,
        profiles: group.map(({ name }) => name),
        sourceProfileId: group[0]!.profileId,
        onServer: accountId === record?.account?.id,
      }))
    },

    async removeFromHost(hostId, serverId, { force = false } = {}) {
      const state = readState()
      const host = requireHost(state, serverId, hostId)
      const user = state.profiles.find((profile) => serverOf(profile) === serverId)
      // Answered without reaching the machine, so the zeros say nothing about sessions or clients
      // there.
      if (user && !force) return { status: 'in-use', sessions: 0, clients: 0, localProfile: user.name }
      // The removal needs a connection, but the person may have none to this machine, so one is
      // made from the recorded target for this call.
      const config = { id: randomUUID(), name: host.machine, ...host.target }
      const outcome = await remove(config, remoteDirNameForServer(serverId), force ? 'forced' : 'unforced')
      if (outcome.status === 'in-use') {
        const { usage } = outcome
        const sessions = usage ? listWorkingSessions(usage).length : 0
        return { status: 'in-use', sessions, clients: usage?.connectedClients.length ?? 0, localProfile: null }
      }
      if (outcome.status === 'removed') {
        // Only a confirmed removal takes the server off the machine's list. After a failure it
        // stays there and can be tried again.
        await profiles.update((latest) => forgetServer(latest, host.target, serverId))
      }
      return outcome
    },

    async retryServerCleanup(id) {
      const cleanup = readState().serverCleanups.find((each) => each.id === id)
      // Somebody else may have finished or forgotten it in the meantime.
      if (!cleanup) return
      const { machine, target, remoteDirName } = cleanup
      // Forced, because the person asks for this after an earlier attempt left the server in
      // place.
      const outcome = await remove({ id, name: machine, ...target }, remoteDirName, 'forced')
      // Throwing before the update keeps the cleanup in the state for another try.
      if (outcome.status === 'failed') throw new Error(outcome.message)
      await profiles.update((state) => finishCleanup(state, id))
    },
    async forgetServerCleanup(id) {
      await dropCleanup(id)
    },
  }
  return service
}

/** The account that a profile is signed in with, as far as its data tells. */
function readAccount(dataFolder: string) {
  try {
    return readProfileDatabase(databaseOf(dataFolder), (db) => parseWhoami(readProfileSetting(db, whoamiCacheKey)))
      ?.user
  } catch {
    // A profile that was never opened has no database yet.
    return undefined
  }
}

/**
 * The cached account alone is not enough: without the token file there would be nothing to copy.
 */
const isSignedIn = (dataFolder: string, accountId: string) =>
  readAccount(dataFolder)?.id === accountId && existsSync(join(dataFolder, storedTokenFileName))

/** The token stays sealed. Where no keyring guards it, the key lies beside it. */
async function copySignIn(from: string, to: string): Promise<void> {
  // Either file may be missing, such as the key where a keyring is used, and is then passed over.
  for (const name of [secretsKeyFileName, storedTokenFileName]) {
    if (!existsSync(join(from, name))) continue
    await copyFile(join(from, name), join(to, name))
    await chmod(join(to, name), 0o600)
  }
}

function chooseFreeName(state: ProfilesState, wanted: string, machine: string, defaultName: string): string {
  const isFree = (name: string) => !isNameTaken(state, name, undefined, defaultName)
  if (isFree(wanted)) return wanted
  // Ends because the names in use are finite. With "Far" wanted on "Box" it tries "Far (Box)",
  // then "Far (Box 2)", then "Far (Box 3)".
  for (let number = 1; ; number++) {
    const name = `${wanted} (${machine}${number === 1 ? '' : ` ${number}`})`
    if (isFree(name)) return name
  }
}

/** Keys of machines that the person accepted for one connection are copied for the new one, which may change them. */
export async function buildHostConnection(
  { machine, target }: { machine: string; target: HostTarget },
  { home, dataFolder }: { home: string; dataFolder: string },
): Promise<ConnectionConfig> {
  const id = randomUUID()
  // A WSL target is not reached over SSH, so it has no host keys to carry over.
  if (target.type === 'wsl') return { id, name: machine, ...target }
  const standard = join(home, '.ssh', 'known_hosts')
  const known = target.knownHostsPath
  // Resolved first, so that another spelling of the standard path is still recognised. That file
  // is shared and not copied.
  if (known === undefined || resolve(known) === standard) {
    return { id, name: machine, ...target, knownHostsPath: standard }
  }
  const folder = join(dataFolder, 'known-hosts')
  // Named after the new connection, so the copies of several connections do not overwrite each
  // other.
  const knownHostsPath = join(folder, id)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Rejects if the accepted keys are gone, which ends the creation of the profile instead of
  // starting it without them.
  await copyFile(known, knownHostsPath)
  await chmod(knownHostsPath, 0o600)
  return { id, name: machine, ...target, knownHostsPath }
}
