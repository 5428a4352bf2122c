import { posix, resolve } from 'node:path'

/**
 * The form in which the git engine compares paths and uses them as keys: forward slashes, none at the end, and on
 * Windows a capital drive letter, as git prints it. Elsewhere a backslash is part of a name.
 */
export function normalizePath(path: string, platform = process.platform): string {
  const slashed =
    platform === 'win32' ? path.replaceAll('\\', '/').replace(/^[a-z]:/, (drive) => drive.toUpperCase()) : path
  return slashed.endsWith('/') && !/^(?:[A-Z]:)?\/$/.test(slashed) ? slashed.replace(/(?<=.)\/+$/, '') : slashed
}

/** Absolute on any platform. */
export const isAbsolutePath = (path: string): boolean => /^(?:\/|\\\\|[a-z]:[\\/])/i.test(path)

/** Absolute and normalized. */
export const resolvePath = (base: string, ...paths: string[]): string => normalizePath(resolve(base, ...paths))

export const parentPath = (path: string): string => resolvePath(path, '..')

/**
 * The way from a folder to a path, empty for the folder itself; nothing for a path outside. Both are normalized. On a Mac,
 * git composes the accents of a name that it is given, while the disk may have them as letters of their own.
 */
export function pathBelow(folder: string, path: string, platform = process.platform): string | undefined {
  if (platform === 'darwin') [folder, path] = [folder.normalize(), path.normalize()]
  const prefix = folder.endsWith('/') ? folder : `${folder}/`
  const head = `${path}/`.slice(0, prefix.length)
  const matches = head === prefix || (platform !== 'linux' && head.toLowerCase() === prefix.toLowerCase())
  return matches ? path.slice(prefix.length) : undefined
}

/** Whether the path is the folder or lies inside it. */
export const isAtOrBelow = (path: string, folder: string): boolean =>
  pathBelow(normalizePath(folder), normalizePath(path)) !== undefined

/** A path relative to its repository. One that is relative already stays. */
export function getRelativePath(path: string, repoPath: string): string {
  const [normal, root] = [normalizePath(path), normalizePath(repoPath)]
  return isAbsolutePath(normal) ? (pathBelow(root, normal) ?? posix.relative(root, normal)) : normal
}

/** `a` and `a/b` for `a/b/c`. */
export function* ancestorsOf(relativePath: string): Generator<string> {
  for (let end = relativePath.indexOf('/'); end !== -1; end = relativePath.indexOf('/', end + 1)) {
    yield relativePath.slice(0, end)
  }
}
