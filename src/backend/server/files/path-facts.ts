import { stat } from 'node:fs/promises'
import { isAbsolute, normalize, resolve } from 'node:path'
import type { PathFacts } from '#contract/requests/directories.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'

/** Whether a path names a server, like `\\server\share`. In `\\?\C:\code` the same place names a disk. */
const namesServer = (path: string) => /^[\\/]{2}(?![?.][\\/][a-z]:)/i.test(path)

/**
 * Looks at several paths at once; relative ones begin in the folder. Pages ask about every path that an agent or a
 * stranger has written, and Windows signs the person in to any server that a path names. So only servers on which the
 * person works are allowed.
 */
export function statPaths(
  paths: readonly string[],
  folder: string,
  isInRegisteredRoot: (path: string) => boolean,
  platform = process.platform,
): Promise<PathFacts[]> {
  async function factsOf(path: string): Promise<PathFacts> {
    const resolvedPath = resolve(folder, expandHome(path))
    const mayLook = platform !== 'win32' || !namesServer(path) || isInRegisteredRoot(resolvedPath)
    const found = mayLook ? await stat(resolvedPath).catch(() => null) : null
    if (!found) return { path, resolvedPath, exists: false }
    const kind = found.isFile() ? 'file' : found.isDirectory() ? 'folder' : 'other'
    return { path, resolvedPath, exists: true, kind }
  }
  return Promise.all(paths.map(factsOf))
}

/** The path of a file to read, in any form that a person may type. */
export function resolveFilePath(given: string): string {
  const path = normalize(expandHome(given))
  if (!isAbsolute(path)) throw fileRefusal(`readFile requires an absolute path, got: ${given}`)
  return path
}
