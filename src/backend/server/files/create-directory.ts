/*
 * Checks a folder name by its text, resolves it against the expanded, absolute parent, and makes
 * that single folder. Refusals come before mkdir runs, and what fails afterwards leaves as a coded
 * error.
 */
import { mkdir } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { fileRefusal, refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'
import { toFileError } from './file-errors.ts'

const maxNameLength = 255

/** Makes one folder in an existing one, and answers its path. */
export async function createDirectory(parentPath: string, name: string): Promise<string> {
  if (name === '') throw fileRefusal('Folder name cannot be empty')
  if (name.length > maxNameLength) throw fileRefusal(`Folder name is too long (max ${maxNameLength} characters)`)
  if (/[\\/]/.test(name)) throw fileRefusal('Folder name cannot contain path separators')
  if (name === '.' || name === '..') throw fileRefusal('Folder name cannot be "." or ".."')
  const parent = expandHome(parentPath)
  if (!isAbsolute(parent)) throw fileRefusal(`createDirectory requires an absolute path, got: ${parentPath}`)
  // On Windows `D:x` leads to another drive.
  const path = resolve(parent, name)
  // With the parent `C:\code`, the name `C:` resolves on Windows to the parent itself, so the
  // relative path is empty and the name is refused.
  if (relative(parent, path) === '' || !holdsPath(parent, path)) {
    throw fileRefusal('Folder name resolves outside the parent directory')
  }
  try {
    await refuseOwnFile(path)
    // Without the recursive option, a name that is taken fails with EEXIST, which becomes a
    // conflict, and a missing parent fails with ENOENT.
    await mkdir(path)
  } catch (err) {
    throw toFileError(err)
  }
  return path
}
