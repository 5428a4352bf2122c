import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import { BackendDatabaseOwnedError } from '#backend/storage/backend-lock.ts'
import { isolatedTasksRoot } from '#backend/tasks/service/task-folders.ts'
import { endOrbitersOf } from '#backend/terminals/orbiter-host/end-orbiters-of.ts'
import { readWorktreeHolders, releaseWorktrees } from './held-worktrees.ts'
import { planRemovals, runRemovals } from './hosts/pending-removals.ts'
import { remoteDirNameForServer } from './hosts/server-folders.ts'
import { databaseOf } from './profile-data.ts'
import { ProfileNotFoundError, ProfileStillRunningError } from './profile-errors.ts'
import { profileDataFolder } from './profile-folders.ts'
import type { ServiceOptions } from './profile-service.ts'
import type { ProfileCoordinator } from './profiles.ts'
import { readProfilesState, type ServerCleanupRecord } from './state/profiles-state.ts'
import { listProfileFolders } from './task-folder.ts'

/**
 * Ends all that runs for a profile, and only then takes its data away. Its folders may hold work that is nowhere else, so they
 * go to the trash. Its servers on other machines count as folders of it.
 */
export async function deleteProfile(
  profileId: string,
  deleteFolders: boolean,
  coordinator: ProfileCoordinator,
  options: ServiceOptions,
): Promise<void> {
  const { profiles, home, signOutQm, trash, logger } = options
  const { root } = profiles
  const entry = readProfilesState(root).profiles.find(({ id }) => id === profileId)
  if (!entry) throw new ProfileNotFoundError(profileId)
  const running = await coordinator.quit([profileId], 'delete')
  if (running.length > 0) throw new ProfileStillRunningError(profileId)

  const dataFolder = profileDataFolder(root, profileId)
  await endOrbitersOf(dataFolder, logger).catch((err: unknown) => {
    if (err instanceof BackendDatabaseOwnedError) throw new ProfileStillRunningError(profileId)
    // Its data may be broken, and go all the same. Agents that nobody reaches end themselves after a while.
    logger.warn('the agents of a deleted profile could not be found', { id: profileId, err })
  })
  // This computer may be the one on which the profile's server runs, with a sign-in of its own.
  if (!existsSync(join(home, remoteDirNameForServer(profileId)))) {
    await signOutQm(profileId).catch((err: unknown) =>
      logger.warn("unable to sign out a deleted profile's qm session", { id: profileId, err }),
    )
  }
  const noteHeld = (err: unknown) =>
    logger.warn('the worktrees of a deleted profile stay locked', { id: profileId, err })
  const holders = await readWorktreeHolders(databaseOf(dataFolder)).catch(noteHeld)
  // Tasks whose root could not be used, such as on a disk that was away, have their folders among the data.
  const isolated = isolatedTasksRoot(dataFolder)
  const folders = [
    ...(deleteFolders ? listProfileFolders(home, entry) : []),
    ...(existsSync(isolated) ? [isolated] : []),
  ]
  const removedFolders = folders.map(realPathSoFar)
  // First, so that a refusal leaves the profile as it was.
  const { moved, failure } = folders.length > 0 ? await trash(folders) : { moved: 0 }
  if (moved < folders.length) throw new Error(`Unable to move ${folders[moved]} to the trash: ${failure}`)
  await removeWhenFree(dataFolder)
  let removals: ServerCleanupRecord[] = []
  await profiles.update((state) => {
    removals = deleteFolders ? planRemovals(state, entry) : []
    return {
      ...state,
      profiles: state.profiles.filter(({ id }) => id !== profileId),
      relaunchAfterUpdate: state.relaunchAfterUpdate.filter((id) => id !== profileId),
      // First, so that none is forgotten when this ends halfway.
      serverCleanups: [...state.serverCleanups, ...removals],
    }
  })
  // After the update, for which another instance may wait: git takes its time in many repositories.
  if (holders) await releaseWorktrees(holders, removedFolders, noteHeld)
  if (removals.length > 0) await runRemovals(removals, options)
}
