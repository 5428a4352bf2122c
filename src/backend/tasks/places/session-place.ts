/*
 * Finds the place that a session's folder belongs to, registers one when there is none, and
 * attaches it to a task. Resolving only reads: it tries the worktrees of registered repositories
 * first and registered folders second. Binding resolves, adds the repository or folder to the
 * catalogue if that found nothing, and resolves again, so a new place takes the same path as a
 * known one. The binder for tasks runs all of this in order and then links the result to the task.
 */
import { realpath } from 'node:fs/promises'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionTaskResult } from '#common/tasks/launch.ts'
import type { RepoConfigOf } from '#common/tasks/repo-config.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { findCheckout } from '#backend/repos/catalog/checkout-files.ts'
import { requireAbsolute } from '#backend/repos/catalog/registry.ts'
import { canonicalKey } from '#backend/repos/worktrees/worktree-entry.ts'
import { holdsLocation } from '#backend/storage/tables/location-keys.ts'
import type { LaunchParts } from '../launch/launch-parts.ts'
import { TaskNotFoundError } from '../service/task-errors.ts'
import { findRepo } from '../service/task-parts.ts'
import { placeRefusal } from './place-context.ts'

/** A known place. `exactRoot`: the requested folder is the place itself, and not one inside it. */
type KnownPlace = { worktreeId: string; worktreePath: string; exactRoot: boolean } & (
  | { kind: 'worktree'; repoConfig: RepoConfigOf<'existing-worktree'>; branch: string | null; isMainWorktree: boolean }
  | { kind: 'folder'; repoConfig: RepoConfigOf<'direct'> }
)
export type SessionPlace = KnownPlace | { kind: 'unregistered'; cwd: string }

/**
 * addedRepo is set only when this binding created the catalogue row; givePlaceToTask then records
 * no separate use for it.
 */
export interface BoundPlace {
  target: KnownPlace
  addedRepo?: SessionTaskResult['addedRepo']
}

/** The innermost place that contains the folder. */
async function findHolder<Place extends { path: string }>(places: readonly Place[], cwd: string) {
  // The first key belongs to cwd and the others keep the order of the places, so an index fits
  // both lists.
  const [key, ...keys] = await Promise.all([cwd, ...places.map(({ path }) => path)].map(canonicalKey))
  const holders = places.flatMap((place, at) => (holdsLocation(keys[at]!, key!) ? { place, key: keys[at]! } : []))
  // All holders contain the same folder, so the longest key is the innermost one: for /a/b/c, the
  // place /a/b wins over /a.
  const [nearest] = holders.sort((a, b) => b.key.length - a.key.length)
  return nearest && { ...nearest, exactRoot: nearest.key === key }
}

export async function resolveSessionPlace(
  { db, git }: Pick<LaunchParts, 'db' | 'git'>,
  { cwd, repoId }: { cwd: string; repoId?: string },
): Promise<SessionPlace> {
  const checkout = await findCheckout(cwd)
  const checkoutKey = checkout && (await canonicalKey(checkout.root))
  // A linked worktree can lie outside its repository's folder, so the owner is looked up by the
  // repository root of the checkout, not by cwd.
  const owner = await findHolder(db.getRepos(), checkout?.repoRoot ?? cwd)
  // The named repository is tried first. The owner counts only when its path is the repository
  // root itself, since a registered repository may merely contain another one. The map below drops
  // the second entry when both are the same.
  const candidates = [repoId ? findRepo(db, repoId) : undefined, owner?.exactRoot ? owner.place : undefined]
  for (const { id, path } of new Map(candidates.flatMap((repo) => (repo ? [[repo.id, repo]] : []))).values()) {
    // With a worktree at /r and a separate repository at /r/sub, the folder /r/sub/x finds /r
    // here, but its checkout is /r/sub, so the loop goes on. Without a checkout no worktree can
    // match.
    const found = await findHolder(await git.worktreeDiscover(path, id, { fresh: true }), cwd)
    // A repository inside a worktree is one of its own.
    if (!found || found.key !== checkoutKey) continue
    const { id: worktreeId, path: worktreePath, branch, isMainWorktree } = found.place
    const repoConfig = { strategy: 'existing-worktree', repoId: id, repoPath: path, worktreeId } as const
    return {
      kind: 'worktree',
      repoConfig,
      worktreeId,
      worktreePath,
      branch,
      isMainWorktree,
      exactRoot: found.exactRoot,
    }
  }

  const folders = db.listFsResources().filter(({ kind }) => kind === 'folder')
  const folder = await findHolder(folders, cwd)
  // A folder that contains the whole checkout doesn't stand for it: with /w registered and a
  // checkout at /w/r, the folder /w/r/src stays unregistered, so that binding adds the repository.
  // A registered folder inside the checkout, such as /w/r/docs, is accepted.
  if (!folder || (checkoutKey && holdsLocation(folder.key, checkoutKey))) return { kind: 'unregistered', cwd }
  const { id, path } = folder.place
  const repoConfig = { strategy: 'direct', repoId: id, repoPath: path } as const
  return {
    kind: 'folder',
    repoConfig,
    worktreeId: folderWorktreeId(id),
    worktreePath: path,
    exactRoot: folder.exactRoot,
  }
}

/**
 * Finds the place of a session's folder. A repository or folder that isn't in the catalogue is added, without trust.
 */
export async function bindSessionDirectory(
  parts: Pick<LaunchParts, 'catalog' | 'db' | 'git'>,
  ownerId: string,
  asked: { cwd: string; repoId?: string },
): Promise<BoundPlace> {
  const { catalog, db } = parts
  const { cwd } = asked
  requireAbsolute(cwd)
  if (!isFolder(cwd)) {
    const message = `The folder of ${ownerId} no longer exists: ${cwd}. Bring it back, or pick another.`
    throw new CodedError('PATH_NOT_FOUND', message, { kind: 'not-found' })
  }
  const known = await resolveSessionPlace(parts, asked)
  if (known.kind !== 'unregistered') return { target: known }
  // Taken before anything is registered, because the catalogue may answer a row that it already
  // had. Only an id missing from this set is reported as added.
  const before = new Set([...db.getRepos(), ...db.listFsResources()].map(({ id }) => id))
  const unbound = (place: string) =>
    placeRefusal('directory_not_bound', `Session ${ownerId}'s directory could not be bound to ${place}: ${cwd}`)

  const checkout = await findCheckout(cwd)
  if (checkout) {
    const { id, path } = await catalog.registerRepo({ path: checkout.repoRoot }, { rootResolved: true })
    // The id makes the repository a candidate even if its stored path doesn't match the owner
    // lookup.
    const target = await resolveSessionPlace(parts, { cwd, repoId: id })
    if (target.kind !== 'worktree') throw unbound(`a worktree in ${path}`)
    const name = repoDisplayNames(db.getRepos()).get(id) ?? path
    return { target, ...(!before.has(id) && { addedRepo: { id, name, kind: 'repo' } }) }
  }
  // Registers the path with its symbolic links resolved; this rejects if the folder has vanished
  // since the check above.
  const { id, path, name } = await catalog.addFsResource({ path: await realpath(cwd) })
  const target = await resolveSessionPlace(parts, { cwd })
  if (target.kind !== 'folder') throw unbound(`the registered folder ${path}`)
  return { target, ...(!before.has(id) && { addedRepo: { id, name, kind: 'folder' } }) }
}

/** Adds a place to a task. Does nothing when the task has it. */
export async function givePlaceToTask(
  { db, tasks }: Pick<LaunchParts, 'db' | 'tasks'>,
  taskId: string,
  { target, addedRepo }: BoundPlace,
): Promise<void> {
  // For a folder this is the id of the file system resource, not of a repository.
  const { repoId } = target.repoConfig
  if (target.kind === 'worktree') {
    if (db.boundTaskIds(target.worktreeId).includes(taskId)) return
    await tasks.addTaskWorktree(taskId, repoId, target.worktreeId)
    if (!addedRepo) db.recordRepoUse(repoId, new Date().toISOString())
    return
  }
  // The binding is looked up in whatever state it has. One that isn't live is bound again but
  // records no use; a use is recorded only when the task had no binding at all and the folder was
  // already in the catalogue.
  const binding = db.getTaskFsResourceBindings(taskId).find(({ resourceId }) => resourceId === repoId)
  if (binding?.bindingState !== 'live') await tasks.bindTaskFsResource(taskId, repoId)
  if (!binding && !addedRepo) db.recordFsResourceUse(repoId)
}

/** Creates a function that adds the worktree or folder at a path to a task. */
export const createTaskPlaceBinder =
  (parts: Pick<LaunchParts, 'catalog' | 'db' | 'git' | 'tasks'>) =>
  async ({ taskId, cwd }: { taskId: string; cwd: string }) => {
    // Checked first, so that an unknown task adds nothing to the catalogue.
    if (parts.db.getTaskName(taskId) === undefined) throw new TaskNotFoundError(taskId, `No task: ${taskId}`)
    const bound = await bindSessionDirectory(parts, taskId, { cwd })
    await givePlaceToTask(parts, taskId, bound)
    const { repoConfig, worktreeId } = bound.target
    return { repoId: repoConfig.repoId, worktreeId, addedRepo: bound.addedRepo !== undefined }
  }
