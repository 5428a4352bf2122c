import { mkdir, readdir } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { FetchIntent } from '#common/git/network.ts'
import type { CloneOptions, CloneTargetStatus, NewRepositoryFolder } from '#common/repositories/catalog.ts'
import { isCloneAddress, repoNameFromRemote } from '#common/repositories/remote-name.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { isFreeForClone, removeCutOffClones } from '#backend/git/providers/clone.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { withCodedErrors } from '../facade/repository-operation.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import { isUnfinishedClone, readCheckout, readRemoteUrls } from './checkout-files.ts'
import { expandHome, type DefaultRoots } from './default-roots.ts'

const plainRules = { isAzureDevOpsHost: () => false, azureRemotePathSegments: (_: string, names: string[]) => names }

/** Only an address's last segment counts here, whatever the host, and as git does it, the way that it is spelt there. */
export function cloneFolderName(url: string): string {
  // `work:shop`, with a host from SSH's settings.
  const name = repoNameFromRemote(url, plainRules).name.replace(/^.*:/s, '')
  return url.includes('%') ? name : decodeURIComponent(name)
}

/** Names a repository by its address, alike for the web and the SSH. */
function addressKey(url: string): string {
  const { domain, path } = parseGitUrl(url)
  return domain ? `${domain}/${path}`.toLowerCase() : locationKey(path)
}

/** False also for a file, and for a folder that can't be read. */
const isFree = (target: string): Promise<boolean> => readdir(target).then(isFreeForClone, isMissing)

/** What is stored of a clone until it is whole. */
interface BegunClone {
  target: string
}

/** Cloning and creating repositories. Neither adds one to the catalog, or makes it trusted. */
export function createNewRepositories(
  { lib, db, logger, remoteAccess }: Pick<GitServiceParts, 'lib' | 'db' | 'logger' | 'remoteAccess'>,
  roots: DefaultRoots,
) {
  /** A clone that fails removes its folder, and with it what another clone has put there meanwhile. */
  const queue = createKeyedQueue()

  function targetOf({ parentPath, folderName }: NewRepositoryFolder): string {
    const parent = expandHome(parentPath?.trim() || roots.repositoriesGetDefaultRoot())
    const name = folderName.trim()
    if (!isAbsolute(parent)) throw invalidRequest(`The parent folder must be absolute: ${parent}`)
    if (/^(?:\.{0,2}|\.git)$|[\\/]/i.test(name)) throw invalidRequest(`A folder cannot be named "${name}".`)
    return join(parent, name)
  }

  const cloneTargetOf = ({ url, parentPath, folderName }: CloneOptions) =>
    targetOf({ parentPath, folderName: folderName?.trim() || cloneFolderName(url) })

  const fillFolder = (target: string, fill: (parent: string) => Promise<unknown>): Promise<string> =>
    queue.run(locationKey(target), async () => {
      if (!(await isFree(target))) {
        const message = `${target} already exists and is not empty. Choose a different folder.`
        throw new CodedError('folder_not_empty', message, { kind: 'conflict' })
      }
      await withCodedErrors(lib, dirname(target), async () => {
        await mkdir(dirname(target), { recursive: true })
        await fill(dirname(target))
      })
      return target
    })

  return {
    async inspectCloneTarget(options: CloneOptions): Promise<CloneTargetStatus> {
      const target = cloneTargetOf(options)
      if (await isFree(target)) return { status: 'clone', target }
      const checkout = await readCheckout(target)
      if (!checkout) return { status: 'conflict', reason: 'not-empty', target }
      const addresses = Array.from((await readRemoteUrls(checkout)).values(), addressKey)
      if (!addresses.includes(addressKey(options.url))) return { status: 'conflict', reason: 'different-repo', target }
      const tracked = await findAtPath(db.getRepos(), checkout.repoRoot)
      if (tracked) return { status: 'tracked', repoId: tracked.id, target }
      if (await isUnfinishedClone(checkout)) return { status: 'conflict', reason: 'not-empty', target }
      return { status: 'adopt', target }
    },

    /** Answers the clone's path. */
    async cloneRepo(options: CloneOptions, intent: FetchIntent): Promise<string> {
      const { url } = options
      if (!isCloneAddress(url) && !isAbsolute(url)) throw invalidRequest('That is not the address of a repository.')
      const target = cloneTargetOf(options)
      return fillFolder(target, async (parent) => {
        const id = `clone ${target}`
        db.noteBegunWork('clone', id, { target } satisfies BegunClone)
        try {
          return await remoteAccess.withAddress(url, parent, intent, (run) =>
            lib.provider.clone(url, parent, { folderName: target }, run),
          )
        } finally {
          if (!db.isClosed()) db.endBegunWork(id)
        }
      })
    },

    /** The page that had asked for one has told its person that it failed. */
    async removeCutOffClones(): Promise<void> {
      for (const { id, details } of db.listCutOffWork<BegunClone>('clone')) {
        const { target } = details
        await queue.run(locationKey(target), async () => {
          if (await removeCutOffClones(target)) logger.warn('a clone that was cut off is taken away', { target })
          db.endBegunWork(id)
        })
      }
    },

    async initRepo(folder: NewRepositoryFolder): Promise<string> {
      const target = targetOf(folder)
      return fillFolder(target, (cwd) => lib.provider.git.run({ cwd, errors: 'throw' }, 'init', '--', target))
    },
  }
}
