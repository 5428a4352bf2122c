/*
 * Brings the pending repositories of a launch onto this machine and answers the places where the
 * task can work in them. A first pass clones or adopts each distinct address and reports the
 * progress; a second maps each pending clone to a place and leaves out those already taken. A
 * failure or a cancelled launch throws out of the first pass, so no partial result is returned.
 */
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import { cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import { rememberPendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import type { ComposerLaunchRequest } from './composer-launch-request.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { stopIfCancelled } from './launch-cancelled.ts'
import { pendingLaunchStore } from './pending-launches.ts'
import { repoPlaceKey } from './places/place-key.ts'

export interface ClonedRepositories {
  configs: RepoConfig[]
  records: RepoRecord[]
}

/** Clones what is not on this machine yet, one repository after another. */
export async function clonePendingRepositories(
  { app, git, queryClient }: LaunchDeps,
  { taskId, repos, pendingClones }: Pick<ComposerLaunchRequest, 'taskId' | 'repos' | 'pendingClones'>,
): Promise<ClonedRepositories> {
  const records = new Map<string, RepoRecord>()
  // Of two clones from one address, the later one says where it goes.
  for (const clone of new Map(pendingClones.map((each) => [each.cloneUrl, each])).values()) {
    // Asked before each clone, so a cancel during one takes effect only once that one has ended.
    stopIfCancelled(taskId)
    const { cloneUrl: url, name, parentPath, folderName, customName, description } = clone
    const repoLabel = name || url
    rememberPendingLaunchInfo(taskId, { clonedRepo: repoLabel })
    pendingLaunchStore.setPhase(taskId, { kind: 'cloning', repoLabel })
    const options = { url, parentPath, folderName, customName, description }
    records.set(url, await cloneOrAdoptRepository(app, git, queryClient, options))
  }

  // Starts from the places already chosen, so a clone that turns out to be one of them isn't added
  // twice.
  const taken = new Set(repos.map(repoPlaceKey))
  const configs = pendingClones.flatMap(({ cloneUrl, config }) => {
    // Present for each address, since the first pass either stored a record for it or threw.
    const { id, path } = records.get(cloneUrl)!
    const place = launchStrategyFromParams(id, path, config)
    const key = repoPlaceKey(place)
    if (key !== undefined && taken.has(key)) return []
    taken.add(key)
    return place
  })
  return { configs, records: [...records.values()] }
}
