import { existsSync, lstatSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import type { RepoUntrustedData, UntrustedLocation } from '#common/git/error-codes.ts'
import { coversHomeFolder } from '#common/repositories/trust-rules.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { RemovedPlace } from '#backend/git/process/errors.ts'
import { parseGitPointer, parsePathFile } from '#backend/git/process/git-dir-files.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** Whether git may run at a path. It decides by real paths and `.git` entries, and never runs git itself. */
export interface TrustTest {
  /** What lies in a trusted repository, in one of its worktrees, or in a trusted folder. */
  isPathTrusted: (path: string) => boolean
  /** The entry of the catalog that a person would have to trust; none for a path outside the catalog. */
  untrustedLocations: (path: string) => UntrustedLocation[]
  /** Why nothing may start in a folder yet: the trust that counts is that in its own repository, and not in one around it. */
  findUntrusted: (folder: string) => RepoUntrustedData | undefined
  /** For a path that is not trusted, in a known worktree: what made it one is gone, or its repository is. */
  findRemoved: (path: string) => RemovedPlace | undefined
  /** The repository of the catalog to whose checkouts a path belongs. */
  findRepository: (path: string) => string | undefined
  /** The folders of the catalog's repositories that have this git directory, wherever it lies. */
  findRepositoryFolders: (gitDir: string) => string[]
}

type Catalog = Pick<
  AppDatabase,
  'createTrustedFolderFinder' | 'findWorktreesAround' | 'getRepos' | 'listFsResources' | 'listLiveWorktrees'
>

interface Place {
  kind: 'repo' | 'folder'
  id: string
  path: string
  trusted: boolean
}

export function createTrustTest(db: Catalog): TrustTest {
  /** Looking at every repository's disk before each git run would be slow, and stop at any dead network drive. */
  const resolved = new Map<string, { key: string; commonDirKey: string | undefined }>()

  function resolvePlace({ kind, id, path }: Place) {
    const name = `${id}\0${path}`
    const known = resolved.get(name)
    if (known) return known
    const real = realPathSoFar(resolve(path))
    const place = { key: locationKey(real), commonDirKey: kind === 'repo' ? readOwnCommonDirKey(real) : undefined }
    if (kind === 'repo' ? place.commonDirKey : existsSync(real)) resolved.set(name, place)
    return place
  }

  const listRepositories = () =>
    db.getRepos().map(({ id, path, trusted }): Place => ({ kind: 'repo', id, path, trusted }))

  /** Perhaps some more: the disk decides. Those that went years ago are looked for by their paths alone. */
  const listWorktreesAround = (...spellings: string[]) => [
    ...db.listLiveWorktrees(),
    ...spellings.flatMap((path) => db.findWorktreesAround(path)),
  ]

  /** Places that hold the path itself come first, the nearest before the others. */
  function* placesHolding(real: string, keep: (place: Place) => boolean): Generator<Place> {
    const places = [
      ...listRepositories(),
      ...db
        .listFsResources()
        .flatMap(({ kind, id, path, trusted }): Place[] => (kind === 'folder' ? [{ kind, id, path, trusted }] : [])),
    ].filter(keep)
    const key = locationKey(real)
    yield* places
      .filter((place) => holdsLocation(resolvePlace(place).key, key))
      .sort((a, b) => b.path.length - a.path.length)

    for (let folder = real; folder !== dirname(folder); folder = dirname(folder)) {
      const commonDirKey = readCommonDirKey(folder) ?? locationKey(folder)
      yield* places.filter((place) => resolvePlace(place).commonDirKey === commonDirKey)
    }

    // A worktree whose folder has vanished is to be told as that. Once something lies there again, the files decide.
    for (const { repoId, path } of existsSync(real) ? [] : listWorktreesAround(real)) {
      if (!path || existsSync(path) || !holdsLocation(keyOfWorktree(path), key)) continue
      yield* places.filter(({ id }) => id === repoId)
    }
  }

  /** The nearest place to which a path belongs, be it by its folder or as a worktree. */
  function findOwnPlace(real: string, keep: (place: Place) => boolean = () => true): Place | undefined {
    const places = [...placesHolding(real, keep)]
    for (let folder = real; places.length > 1 && folder !== dirname(folder); folder = dirname(folder)) {
      const keys = [locationKey(folder), readCommonDirKey(folder)]
      const found = places.find((place) => {
        const { key, commonDirKey } = resolvePlace(place)
        return keys.includes(key) || (commonDirKey !== undefined && keys.includes(commonDirKey))
      })
      if (found) return found
    }
    return places[0]
  }

  function isEmbedded(real: string): boolean {
    const gitDir = findEmbeddedGitDir(real)
    if (gitDir === undefined) return false
    const key = locationKey(gitDir)
    return !listRepositories().some((place) => holdsLocation(resolvePlace(place).commonDirKey ?? '', key))
  }

  function isPathTrusted(path: string): boolean {
    const real = realPathSoFar(resolve(path))
    if (isEmbedded(real)) return false
    return db.createTrustedFolderFinder()(real) !== null || !placesHolding(real, ({ trusted }) => trusted).next().done
  }

  function untrustedLocations(path: string): UntrustedLocation[] {
    if (isPathTrusted(path) || isEmbedded(realPathSoFar(resolve(path)))) return []
    const [place] = placesHolding(realPathSoFar(resolve(path)), () => true)
    return place ? [{ kind: place.kind, id: place.id }] : []
  }

  return {
    isPathTrusted,
    untrustedLocations,
    findUntrusted(folder) {
      const real = realPathSoFar(resolve(folder))
      if (isEmbedded(real)) return { path: folder, locations: [] }
      const own = findOwnPlace(real)
      if (own ? own.trusted : isPathTrusted(folder)) return undefined
      if (own) return { path: folder, locations: [{ kind: own.kind, id: own.id }] }
      // Nobody should trust all that they have for the sake of one session.
      return { path: folder, locations: coversHomeFolder(real, homedir()) ? [] : [{ kind: 'path', id: folder }] }
    },
    findRemoved(path) {
      const real = realPathSoFar(resolve(path))
      const key = locationKey(real)
      const removed = listWorktreesAround(resolve(path), real).find(
        (known) => known.path && !hasGitDir(known.path) && holdsLocation(keyOfWorktree(known.path), key),
      )
      if (!removed || untrustedLocations(path).length > 0) return undefined
      const repo = db.getRepos().find(({ id }) => id === removed.repoId)
      return repo && existsSync(removed.path!) && !existsSync(repo.path) ? 'repository' : 'worktree'
    },
    findRepository: (path) => findOwnPlace(realPathSoFar(resolve(path)), ({ kind }) => kind === 'repo')?.id,
    findRepositoryFolders(gitDir) {
      const key = locationKey(realPathSoFar(resolve(gitDir)))
      return listRepositories().flatMap((place) => (resolvePlace(place).commonDirKey === key ? [place.path] : []))
    },
  }
}

/**
 * The bare repository among the files of a checkout, if git would take one for that of a path. Any commit can bring one, and
 * with it settings that name programs; git itself writes no folder with the name `.git`.
 */
function findEmbeddedGitDir(real: string): string | undefined {
  if (/[\\/]\.git(?:[\\/]|$)/i.test(real)) return undefined
  let found: string | undefined
  for (let folder = real; folder !== dirname(folder); folder = dirname(folder)) {
    if (has(folder, '.git')) return found
    if (has(folder, 'HEAD') && (has(folder, 'objects') || has(folder, 'commondir'))) found ??= folder
  }
  return undefined
}

/** Whether a folder has a name. A link that leads nowhere counts: git takes one to a missing branch for a `HEAD`. */
function has(folder: string, name: string): boolean {
  try {
    return lstatSync(join(folder, name), { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

const keyOfWorktree = (path: string) => locationKey(realPathSoFar(resolve(path)))

/** Whether git would find anything by the folder's own `.git` entry. */
function hasGitDir(folder: string): boolean {
  const dotGit = join(folder, '.git')
  try {
    const gitDir = readPath(dotGit, parseGitPointer)
    if (!gitDir) return existsSync(dotGit)
    // The files of a worktree's entry are deleted one after another.
    const needed = basename(dirname(gitDir)) === 'worktrees' ? ['HEAD', 'commondir', 'gitdir'] : ['HEAD']
    return needed.every((name) => existsSync(join(gitDir, name)))
  } catch {
    return existsSync(dotGit)
  }
}

function readPath(file: string, parse: (text: string) => string | undefined): string | undefined {
  const stats = lstatSync(file, { throwIfNoEntry: false })
  const target = stats?.isFile() && stats.size < 10_000 && parse(readOutsideTextSync(file))
  return target ? realPathSoFar(resolve(dirname(file), target)) : undefined
}

/**
 * For a repository of the catalog, whose word counts: git would follow it too. That of a submodule lies in its
 * superproject, and a bare repository is its own.
 */
function readOwnCommonDirKey(folder: string): string | undefined {
  const dotGit = join(folder, '.git')
  try {
    const gitDir = readPath(dotGit, parseGitPointer) ?? (existsSync(dotGit) ? realPathSoFar(dotGit) : folder)
    // A pointer to just any folder must not make that folder trusted.
    if (!existsSync(join(gitDir, 'HEAD'))) return undefined
    const commonDir = readPath(join(gitDir, 'commondir'), parsePathFile) ?? gitDir
    return existsSync(join(commonDir, 'objects')) ? locationKey(commonDir) : undefined
  } catch {
    return undefined
  }
}

/** The common git directory of the worktree whose root this folder is, which may be anybody's. */
function readCommonDirKey(folder: string): string | undefined {
  const dotGit = join(folder, '.git')
  try {
    if (lstatSync(dotGit, { throwIfNoEntry: false })?.isDirectory()) return locationKey(dotGit)
    const adminFolder = readPath(dotGit, parseGitPointer)
    if (!adminFolder || basename(dirname(adminFolder)) !== 'worktrees') return undefined
    // Anyone can write a `.git` file that names a trusted repository; only the repository can name the folder back.
    const namedBack = readPath(join(adminFolder, 'gitdir'), parsePathFile)
    return namedBack && locationKey(namedBack) === locationKey(dotGit)
      ? locationKey(dirname(dirname(adminFolder)))
      : undefined
  } catch {
    return undefined
  }
}
