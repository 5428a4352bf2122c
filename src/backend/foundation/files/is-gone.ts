import { statSync } from 'node:fs'
import { dirname } from 'node:path'

/**
 * Whether nothing exists at the path. False for a path that can't be looked at: something may be there, behind a folder
 * that we cannot enter.
 */
export function isGone(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) === undefined
  } catch {
    return false
  }
}

/** Whether the path was deleted, and not only its drive unplugged: then the folder above it would be missing, too. */
export const wasDeleted = (path: string): boolean => isGone(path) && !isGone(dirname(path))
