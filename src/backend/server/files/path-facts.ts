import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import type { PathFacts } from '#contract/requests/directories.ts'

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

export const expandHome = (path: string): string => path.replace(/^~(?=$|[\\/])/, () => homedir())
