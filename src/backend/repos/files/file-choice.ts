/*
 * Decides from the text alone whether a path may name a file inside a repository, so links on the
 * disk play no part here. The validators throw on the first bad path and otherwise hand the paths
 * back unchanged.
 */
import { commandFailed } from '../errors/git-command-error.ts'

/**
 * `c:notes`, a drive letter without a slash, is refused on Windows only.
 */
const absolutePath = process.platform === 'win32' ? /^(?:[/\\]|[a-z]:)/i : /^(?:[a-z]:)?[/\\]/i

const isPathText = (path: unknown): path is string => typeof path === 'string' && path !== '' && !path.includes('\0')

export const isRepositoryRelative = (path: string): boolean =>
  isPathText(path) && !absolutePath.test(path) && !path.split(/[/\\]/).includes('..')

export function validateFilePath(path: unknown): string {
  if (!isPathText(path)) throw commandFailed('Invalid file path')
  if (!isRepositoryRelative(path)) throw commandFailed(`Invalid file path: '${path}'`)
  return path
}

/** A file choice is the file's path, and for a rename its old path after it. */
export function validateFileChoice(paths: unknown): string[] {
  if (!Array.isArray(paths) || paths.length < 1 || paths.length > 2)
    throw commandFailed('Choose one file, or a renamed file and its old path')
  return paths.map(validateFilePath)
}
