import { statSync } from 'node:fs'

/** Whether the path leads to a folder. False also for a path that can't be looked at. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
