/*
 * Matches paths against the roots that the database lists: live worktrees, repositories and folder
 * resources. locateFile follows links on the disk and picks the innermost root, while the two
 * checks for registered roots compare location keys alone. The roots are listed again for each
 * call and nothing is cached here.
 */
import { stat } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import type { FileContainer, FileLocation } from '#contract/requests/directories.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** Finds out in which known repository, worktree or folder a path lies. */
export interface FileLocator {
  locateFile: (path: string, baseDir?: string) => Promise<FileLocation>
  isRegisteredRoot(path: string): boolean
  /** Decides by the text of the path alone, without looking at the disk. */
  isInRegisteredRoot: (path: string) => boolean
}

interface FileLocatorOptions {
  db: Pick<AppDatabase, 'getRepos' | 'listLiveWorktrees' | 'listFsResources'>
  isIgnored: (worktreePath: string, relPath: string) => Promise<boolean>
}

/**
 * A worktreeId of null marks a root that comes from the repository's own record and not from a
 * listed worktree.
 */
type Root = { rootPath: string } & (
  | { kind: 'worktree'; repoId: string; worktreeId: string | null }
  | { kind: 'folder'; resourceId: string }
)

export function createFileLocator({ db, isIgnored }: FileLocatorOptions): FileLocator {
  /** The known roots. When two have the same path, the earlier one has the more precise kind. */
  const listRoots = (): Root[] => [
    ...db
      .listLiveWorktrees()
      .flatMap(({ id, repoId, path }): Root[] =>
        path ? [{ kind: 'worktree', rootPath: path, repoId, worktreeId: id }] : [],
      ),
    ...db.getRepos().map(({ id, path }): Root => ({ kind: 'worktree', rootPath: path, repoId: id, worktreeId: null })),
    ...db
      .listFsResources()
      .flatMap(({ id, kind, path }): Root[] => (kind === 'folder' ? [{ kind, rootPath: path, resourceId: id }] : [])),
  ]

  /**
   * Finds the innermost root that contains a path. A root may be registered by a path with links, so the path is
   * compared as it was given, too.
   */
  async function findContainer(asked: string, real: string): Promise<FileContainer | undefined> {
    const keys = [locationKey(asked), locationKey(real)]
    // Comparing keys first means that real paths are looked up just for roots that may match. The
    // real paths then decide, because a link inside a root can lead out of it. For
    // `/code/app/a.ts`, the root `/code/app` wins over `/code` by its length. The sort is stable,
    // so roots of equal length keep the order of listRoots.
    const [innermost] = listRoots()
      .filter(({ rootPath }) => keys.some((key) => holdsLocation(locationKey(rootPath), key)))
      .map((root) => ({ root, realRoot: realPathSoFar(root.rootPath) }))
      .filter(({ realRoot }) => holdsPath(realRoot, real))
      .toSorted((one, other) => other.realRoot.length - one.realRoot.length)
    if (!innermost) return undefined
    const { root, realRoot } = innermost
    // For the root `/code/app`, the path `/code/app/src/a.ts` gives `src/a.ts`, and the root
    // itself gives an empty string.
    const relPath = relative(realRoot, real).replaceAll(sep, '/')
    if (root.kind === 'folder') return { ...root, relPath }
    // The root itself counts as not ignored, without asking. isIgnored gets the root as it was
    // registered, not its real path.
    return { ...root, relPath, ignored: relPath !== '' && (await isIgnored(root.rootPath, relPath)) }
  }

  return {
    async locateFile(given, baseDir) {
      const parts = [baseDir ?? '', given].map(expandHome)
      if (!parts.some((part) => isAbsolute(part))) {
        throw fileRefusal(`locateFile requires an absolute path or a base folder, got: ${given}`)
      }
      // An absolute given path wins over the base folder: `/code` with `src/a` gives
      // `/code/src/a`, but with `/tmp/a` it gives `/tmp/a`.
      const asked = resolve(...parts)
      const path = realPathSoFar(asked)
      // Any failure of stat counts as a path that doesn't exist. The container is looked up
      // regardless, so a missing file can still be placed in its root.
      const [found, container] = await Promise.all([stat(path).catch(() => undefined), findContainer(asked, path)])
      const kind = found && (found.isFile() ? 'file' : found.isDirectory() ? 'directory' : 'other')
      return { path, exists: found !== undefined, ...(kind && { kind }), ...(container && { container }) }
    },
    isRegisteredRoot(path) {
      // Keys must be equal here, so a path below a root doesn't count as one.
      const key = locationKey(path)
      return listRoots().some(({ rootPath }) => locationKey(rootPath) === key)
    },
    isInRegisteredRoot(path) {
      const key = locationKey(path)
      return listRoots().some(({ rootPath }) => holdsLocation(locationKey(rootPath), key))
    },
  }
}
