import { statSync } from 'node:fs'
import { dirname } from 'node:path'

/** False for what can't be looked at: it may be there, behind a folder that we cannot enter. */
export function isGone(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) === undefined
  } catch {
    return false
  }
}

/** Without the folder above it, its drive may only be unplugged. */
export const wasDeleted = (path: string): boolean => isGone(path) && !isGone(dirname(path))
