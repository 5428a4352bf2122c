import type { Stats } from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, relative, resolve } from 'node:path'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { commandFailed } from '../errors/git-command-error.ts'

export type PathVerb = 'write' | 'delete' | 'resolve' | 'discard' | 'read'

export interface ResolvedWorktreePath {
  target: string
  /** The facts of the target itself, a final link not followed; undefined when nothing is there. */
  stats: Stats | undefined
}

/** In any case and with what Windows strips or abbreviates: a repository moves between file systems. */
const metadataFolder = /^(?:\.git[. ]*(?::.*)?|git~1)$/i

const isInMetadata = (root: string, path: string): boolean =>
  relative(root, path)
    .split(/[/\\]/)
    .some((segment) => metadataFolder.test(segment))

const isAbsent = (err: unknown): boolean => isMissing(err) || codeOf(err) === 'ENOTDIR'

/**
 * The guard that every path from a page or an agent passes before it touches the working tree. `root` must be a real
 * path. Open the target through `outside-files.ts`: a repository can hold a hard link to one of our own files.
 */
export async function resolveWorktreeFilePath(
  root: string,
  path: string,
  verb: PathVerb,
): Promise<ResolvedWorktreePath> {
  const assertInside = (place: string) => {
    if (path === '' || isAbsolute(path) || !holdsPath(root, place))
      throw commandFailed(`Refusing to ${verb} outside the working tree: ${path}`)
    if (isInMetadata(root, place)) throw commandFailed(`Refusing to ${verb} git's own metadata: ${path}`)
  }
  const target = resolve(root, path)
  assertInside(target)

  const stats = await lstat(target).catch((err: unknown) => {
    if (!isAbsent(err)) throw err
  })
  if (!stats) {
    // Only a write makes something of a path that does not exist.
    if (verb === 'write') assertInside(await nearestRealFolder(target))
    return { target, stats: undefined }
  }
  // The real folder counts for the metadata too: a link may lead into `.git`.
  if (target !== root) assertInside(await realpath(dirname(target)))

  if (stats.isFile() || verb === 'discard' || verb === 'resolve' || verb === 'read') return { target, stats }
  if (!stats.isSymbolicLink()) throw commandFailed(`Not a file: ${path}`)
  return verb === 'delete' ? { target, stats } : resolveWorktreeLinkTarget(root, path, target)
}

/** The file that a link leads to; a write goes there and never replaces the link. */
export async function resolveWorktreeLinkTarget(
  root: string,
  path: string,
  link: string,
): Promise<ResolvedWorktreePath> {
  const target = await realpath(link).catch((err: unknown) => {
    throw isAbsent(err) || codeOf(err) === 'ELOOP' ? commandFailed(`${path} links to a file that does not exist`) : err
  })
  if (!holdsPath(root, target)) throw commandFailed(`${path} links outside this worktree`)
  if (isInMetadata(root, target)) throw commandFailed(`${path} links into git's own metadata`)
  const stats = await stat(target)
  if (!stats.isFile()) throw commandFailed(`${path} links to something that is not a file`)
  return { target, stats }
}

function nearestRealFolder(path: string): Promise<string> {
  const folder = dirname(path)
  return realpath(folder).catch((err: unknown) => {
    if (!isAbsent(err) || folder === path) throw err
    return nearestRealFolder(folder)
  })
}
