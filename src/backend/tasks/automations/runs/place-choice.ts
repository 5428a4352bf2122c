/*
 * Decides where an automation works: in a known repository, in a clone still to be made, in a
 * plain folder, or nowhere. Events scoped to a folder go by their root folder, others by the
 * repository of their item. Nothing is cloned or registered here; the answer only describes the
 * place, and the lookups come from the operations passed in.
 */
import type { CloneOptions, CloneTargetStatus } from '#common/repositories/catalog.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { ActionableEvent } from '../records.ts'
import { isFolderScoped, itemRepositoryOf, type ItemRepository } from './event-item.ts'

export type RepoPlace =
  | { kind: 'repo'; repoPath: string; repoId?: string }
  | { kind: 'clone'; url: string; parentPath: string }
export type AutomationPlace = RepoPlace | { kind: 'folder'; path: string }
type NoPlace = { kind: 'skip'; reason: 'no-local-clone' | 'root-folder-missing' }

export interface PlaceOperations {
  defaultReposRoot(): string
  /** The clones of an item's repository, the best match first. */
  findTrackedClones(item: ItemRepository): Promise<{ repoId: string; repoPath: string }[]>
  cloneUrlFor(item: ItemRepository): string | undefined
  mayClone(item: ItemRepository): boolean
  inspectCloneTarget(options: CloneOptions): Promise<CloneTargetStatus>
  resolveRootFolder(path: string): Promise<string | undefined>
  resolveRepoRoot(path: string): Promise<string | undefined>
  trackedRepoAt(path: string): Promise<{ id: string; path: string } | undefined>
}

const noLocalClone: NoPlace = { kind: 'skip', reason: 'no-local-clone' }

export async function chooseAutomationPlace(
  event: ActionableEvent,
  ops: PlaceOperations,
): Promise<AutomationPlace | NoPlace> {
  if (!isFolderScoped(event)) return chooseClone(itemRepositoryOf(event), ops)
  if (!event.rootFolder) return noLocalClone
  const path = await ops.resolveRootFolder(event.rootFolder)
  if (!path) return { kind: 'skip', reason: 'root-folder-missing' }
  const root = await ops.resolveRepoRoot(path)
  // Only a folder that is itself the root of a repository counts as one. With a root of /work/app,
  // the folder /work/app/docs stays a plain folder.
  if (!root || locationKey(root) !== locationKey(path)) return { kind: 'folder', path }
  const tracked = await ops.trackedRepoAt(path)
  // Without a repoId the repository isn't tracked yet, and preparation registers it by its path.
  return tracked ? { kind: 'repo', repoId: tracked.id, repoPath: tracked.path } : { kind: 'repo', repoPath: path }
}

async function chooseClone(item: ItemRepository, ops: PlaceOperations): Promise<RepoPlace | NoPlace> {
  const parentPath = ops.defaultReposRoot()
  const clones = await ops.findTrackedClones(item)
  // A clone under the default root wins over a better match elsewhere; otherwise the first, best
  // match is taken.
  const clone = clones.find(({ repoPath }) => holdsPath(parentPath, repoPath)) ?? clones[0]
  if (clone) return { kind: 'repo', repoId: clone.repoId, repoPath: clone.repoPath }
  const url = ops.cloneUrlFor(item)
  // Both conditions come before the target is inspected, so an item that may not be cloned ends
  // here.
  if (!url || !ops.mayClone(item)) return noLocalClone
  const { status, target } = await ops.inspectCloneTarget({ url, parentPath })
  if (status === 'clone') return { kind: 'clone', url, parentPath }
  // The target can already hold a usable repository, which is taken as it is. Any other status
  // leaves the event without a place.
  return status === 'adopt' ? { kind: 'repo', repoPath: target } : noLocalClone
}
