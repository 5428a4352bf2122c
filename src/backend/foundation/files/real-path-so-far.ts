import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** An absolute path with its links resolved, as far as it exists. */
export function realPathSoFar(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return dirname(path) === path ? path : join(realPathSoFar(dirname(path)), basename(path))
  }
}
