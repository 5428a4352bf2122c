import { statSync } from 'node:fs'

/** False also for a file, and for a path that can't be looked at. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
