/*
 * Adds, changes and removes the folders and files of the catalog, and records what the person
 * trusts. A typed path is sorted by what is on disk: a folder inside a checkout goes to the
 * registry as a repository, any other folder becomes a resource here. Slow or failing work, such
 * as resolving paths or ending agents, comes before the database is written, so that a failure
 * there leaves the records as they were.
 */
import { realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, resolve } from 'node:path'
import type { TrustedLocation } from '#common/git/error-codes.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { AddedLocation, FsResourcePatch, FsResourceRecord, FsResourceToAdd } from '#common/repositories/catalog.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { findAtPath, worktreeIdOf } from '../worktrees/worktree-entry.ts'
import type { CatalogParts } from './catalog-parts.ts'
import { findCheckout, readHead, type Checkout } from './checkout-files.ts'
import { expandHome } from './default-roots.ts'
import { readFolderDescription } from './folder-description.ts'
import { requireAbsolute, type RepoRegistry } from './registry.ts'

const notFound = (message: string) => new CodedError('location_not_found', message, { kind: 'not-found' })

const refuseFolder = (reason: 'relative' | 'root', message: string) =>
  new CodedError('trusted-folder-refused', message, { kind: 'invalid', data: { reason } })

/** The folder with its links resolved, or null where nothing is. Refuses one that can't be trusted. */
async function resolveTrustable(path: string): Promise<string | null> {
  if (!isAbsolute(path)) throw refuseFolder('relative', `Only an absolute path can be trusted: ${path}`)
  const realPath = await realpath(path).catch(() => null)
  // A folder that is its own parent is a root, such as `/`. Both the path as given and its target
  // are checked, because a link with a harmless name may lead to a root.
  if ([resolve(path), realPath].some((folder) => folder && folder === dirname(folder)))
    throw refuseFolder('root', `A whole drive cannot be trusted: ${path}`)
  return realPath
}

/** The folders and files of the catalog, and whom the person trusts. */
export function createLocations(
  { db, events, git, placeTrust, endWorkInFolder }: CatalogParts,
  registry: RepoRegistry,
) {
  async function addFsResource({ path, name, description }: FsResourceToAdd): Promise<FsResourceRecord> {
    requireAbsolute(path)
    const stats = await stat(path).catch(() => undefined)
    if (!stats) throw notFound(`Nothing is at ${path}.`)
    // The base name of a root is empty, so the path itself then serves as the name.
    const named = { path, name: name || basename(path) || path }
    if (stats.isDirectory()) {
      // A description given by the caller wins, even an empty one; only a missing one is looked up
      // in the manifest.
      description ??= await readFolderDescription(path)
      return db.addFsResource({ ...named, kind: 'folder', description })
    }
    // Sockets, devices and the like end here.
    if (!stats.isFile()) throw invalidRequest(`${path} is neither a folder nor a file.`)
    await refuseOwnFile(path)
    return db.addFsResource({ ...named, kind: 'file', description, mimeType: mimeTypeOf(path), sizeBytes: stats.size })
  }

  function updateFsResource(id: string, patch: FsResourcePatch): FsResourceRecord {
    const resource = db.updateFsResource(id, patch)
    // Inside `trustLocations` this error leaves the callback of the transaction, so one unknown id
    // stops the whole request.
    if (!resource) throw notFound(`No fs resource: ${id}`)
    return resource
  }

  return {
    addFsResource,
    updateFsResource,

    /** What runs in a folder ends first; the conversations of its agents stay with their tasks. */
    async removeFsResource(id: string): Promise<void> {
      const resource = db.getFsResource(id)
      if (resource?.ownerTaskId) throw invalidRequest('This file belongs to a task. Remove it there.')
      // If an agent can't be ended, this throws and the folder stays in the catalog.
      if (resource?.kind === 'folder') await endWorkInFolder(id)
      // Asked before the removal, while the resource is still there to find its tasks by.
      const taskIds = db.getTaskIdsForFsResource(id)
      db.removeFsResource(id)
      for (const taskId of taskIds) events.emit('task-resources-changed', { taskId })
    },

    async addLocationByPath(typed: string): Promise<AddedLocation> {
      const path = expandHome(typed)
      requireAbsolute(path)
      const stats = await stat(path).catch(() => undefined)
      // A path that leads to no folder is an answer, not an error, and it carries the path with
      // the home folder filled in.
      if (!stats?.isDirectory()) return { kind: stats ? 'not-directory' : 'missing', path }
      const checkout = await findCheckout(path)
      if (!checkout) return { kind: 'folder', resource: await addFsResource({ path }) }

      const { root, repoRoot } = checkout
      const description = await readFolderDescription(repoRoot)
      // The main worktree is registered even when the path lies in a linked one. `findCheckout`
      // began from the real path, hence `rootResolved`.
      const repo = await registry.registerRepo({ path: repoRoot, description }, { rootResolved: true })
      if (root === repoRoot) return { kind: 'repo', repo }
      // Git may run only in a trusted repository. Without trust, or when the listing fails,
      // `listed` is empty and the worktree is described from its files. For `/work/fix/src` in a
      // linked worktree `/work/fix` of `/code/app`, the answer is the repository `/code/app` with
      // the worktree `/work/fix`.
      const listing = repo.trusted ? git.worktreeDiscover(repo.path, repo.id) : undefined
      const listed = (await listing?.catch(goOnWithout("git's list of the worktrees"))) ?? []
      return { kind: 'repo', repo, worktree: (await findAtPath(listed, root)) ?? (await describe(repo.id, checkout)) }
    },

    /** All of them or none. */
    async trustLocations(locations: readonly TrustedLocation[]): Promise<void> {
      const paths = locations.flatMap(({ kind, id }) => (kind === 'path' ? id : []))
      // Paths are resolved up front, as the callback of the transaction does not await. One that
      // is refused throws here, before anything is written.
      const realPaths = new Map(
        await Promise.all(paths.map(async (path) => [path, await resolveTrustable(path)] as const)),
      )
      db.transaction(() => {
        for (const location of locations) {
          const { kind, id } = location
          if (kind === 'fork') placeTrust.trustFork(id, location.fork)
          else if (kind === 'repo') registry.updateRepo(id, { trusted: true })
          else if (kind === 'folder') updateFsResource(id, { trusted: true })
          else db.addTrustedFolder(id, realPaths.get(id)!)
        }
      })
    },

    /** False when it is trusted already. */
    addTrustedFolder: async (path: string): Promise<boolean> => db.addTrustedFolder(path, await resolveTrustable(path)),
  }
}

/** A linked worktree, as far as its files tell. */
async function describe(repoId: string, checkout: Checkout): Promise<WorktreeEntry> {
  // Called only when the root differs from that of the repository, so this is never the main
  // worktree. On a branch `head` stays empty, as the file then holds the branch's name and no
  // commit.
  const { root: path } = checkout
  const id = worktreeIdOf(repoId, path)
  return { id, repoId, path, ...(await readHead(checkout)), isMainWorktree: false, bare: false }
}
