import { stat } from 'node:fs/promises'
import { isAbsolute, normalize, resolve } from 'node:path'
import type { PathFacts } from '#contract/requests/directories.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'

/** Looks at several paths at once; relative ones begin in the folder. */
export const statPaths = (paths: readonly string[], folder: string): Promise<PathFacts[]> =>
  Promise.all(paths.map((path) => factsOf(path, folder)))

async function factsOf(path: string, folder: string): Promise<PathFacts> {
  const resolvedPath = resolve(folder, expandHome(path))
  const found = await stat(resolvedPath).catch(() => null)
  if (!found) return { path, resolvedPath, exists: false }
  const kind = found.isFile() ? 'file' : found.isDirectory() ? 'folder' : 'other'
  return { path, resolvedPath, exists: true, kind }
}

/** The path of a file to read, as a person may write it. */
export function resolveFilePath(given: string): string {
  const path = normalize(expandHome(given))
  if (!isAbsolute(path)) throw fileRefusal(`readFile requires an absolute path, got: ${given}`)
  return path
}
