import { statSync } from 'node:fs'

/** False for what can't be looked at: it may be there, behind a folder that we cannot enter. */
export function isGone(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) === undefined
  } catch {
    return false
  }
}
