import { randomUUID } from 'node:crypto'
import { serverKey } from '#common/remote/connection-config.ts'
import type { HostTarget } from '#common/remote/host-target.ts'
import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import type { ServiceOptions } from '../profile-service.ts'
import type { ProfilesState, ServerCleanupRecord } from '../state/profiles-state.ts'
import { serverOf } from '../state/snapshot.ts'
import { removeProfileServers } from './remove-several-servers.ts'
import { remoteDirNameForServer, serverIdOfFolder } from './server-folders.ts'

/** A machine may be asleep. What isn't removed by then is listed in the settings. */
const removalBudgetMs = 20_000

/** The servers that go with a profile: those that no other profile of this computer uses. */
export function planRemovals({ profiles, hostProfiles }: ProfilesState, removed: ProfileRecord): ServerCleanupRecord[] {
  const serverId = serverOf(removed)
  if (profiles.some((each) => each.id !== removed.id && serverOf(each) === serverId)) return []
  return hostProfiles
    .filter((host) => host.profiles.some(({ id }) => id === serverId))
    .map(({ machine, target }) => ({
      id: randomUUID(),
      machine,
      target,
      remoteDirName: remoteDirNameForServer(serverId),
    }))
}

/** Removes servers from their machines. One that somebody uses just now stays, and waits for the person's word. */
export async function runRemovals(
  cleanups: readonly ServerCleanupRecord[],
  { profiles, servers, logger }: Pick<ServiceOptions, 'profiles' | 'servers' | 'logger'>,
): Promise<void> {
  const settled: Promise<unknown>[] = []
  const jobs = cleanups.map(({ id, machine, target, remoteDirName }) => {
    const config = { id, name: machine, ...target }
    return { key: id, config, dirName: remoteDirName, password: servers.passwordOf(config) }
  })
  await removeProfileServers(jobs, 'unforced', {
    ...servers,
    log: logger,
    budgetMs: removalBudgetMs,
    onSettled(id, isRemoved) {
      if (!isRemoved) return
      const noting = profiles.update((state) => finishCleanup(state, id))
      noting.catch((err: unknown) => logger.warn('a removed profile server is still listed', { id, err }))
      settled.push(noting)
    },
  })
  await Promise.allSettled(settled)
}

/** The server is gone from its machine. */
export function finishCleanup(state: ProfilesState, cleanupId: string): ProfilesState {
  const cleanup = state.serverCleanups.find(({ id }) => id === cleanupId)
  if (!cleanup) return state
  const serverCleanups = state.serverCleanups.filter((each) => each !== cleanup)
  return forgetServer({ ...state, serverCleanups }, cleanup.target, serverIdOfFolder(cleanup.remoteDirName))
}

/** Takes a server off the list of its machine, which would go on offering it. */
export function forgetServer(state: ProfilesState, target: HostTarget, serverId: string | undefined): ProfilesState {
  const key = serverKey(target)
  const hostProfiles = state.hostProfiles.map((host) =>
    host.key === key ? { ...host, profiles: host.profiles.filter(({ id }) => id !== serverId) } : host,
  )
  return { ...state, hostProfiles }
}
